// A HyperFlash: 16-bit words on an 8-bit bus, which transfers a byte at each clock edge. The chip uses the command
// sequences of parallel NOR chips, and has a status register that reports their results.
#pragma once

#include <any>
#include <set>
#include <string_view>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"

namespace tarn::simboard {

class HyperFlash {
 public:
  struct Shape {
    std::string_view name;
    uint64_t size;
    uint16_t device, device2;
    bool describes_by_cfi;  // an older chip: with a CFI query record, and without SFDP
  };
  static constexpr Shape kS26hl512t{"S26HL512T", 64 << 20, 0x6a, 0x1a, false};
  static constexpr Shape kS26hs01gt{"S26HS01GT", 128 << 20, 0x7b, 0x1b, false};
  static constexpr Shape kWithCfi{"HyperFlash with CFI", 64 << 20, 0x70, 0x00, true};

  // Where the sectors of 4 KiB are, as set in the chip's own configuration.
  enum class Sectors { kUniform, kSmallAtBottom, kSmallAtTop, kSmallAtBothEnds };

  HyperFlash(const Shape &shape, const Clock &clock, Image image);
  HyperFlash(const Shape &shape, const Clock &clock) : HyperFlash(shape, clock, Image(shape.size, std::byte(0xff))) {}

  const Shape &shape() const { return shape_; }
  Image &image() { return state_.image; }
  void set_sectors(Sectors sectors) { state_.sectors = sectors; }
  // From now on, the sector at this address can't be erased or programmed.
  void wear_out(uint64_t address) { state_.worn.insert(sector_at(address).start); }
  FlashFaults &faults() { return state_.faults; }
  PlannedFaults<FlashFaults> &planned_faults() { return state_.planned_faults; }  // reads don't count

  // Words are at even byte addresses; read() returns any number of bytes. The host must allow the access time before
  // the first one.
  static constexpr Nanoseconds kAccessTime = 96;
  void read(uint64_t address, std::span<std::byte> bytes);
  void write(uint64_t address, uint16_t word);

  void connect(PowerSupply &supply) { state_.image.set_power(&supply); }
  void set_powered(bool on);
  std::any save() const { return state_; }
  void restore(const std::any &saved) { state_ = std::any_cast<const State &>(saved); }

 private:
  enum class Mode {
    kArray,
    kUnlock1,
    kUnlock2,
    kCommand,
    kProgram,
    kErase,
    kEraseUnlock1,
    kEraseUnlock2,
    kBufferCount,
    kBufferData,
    kBufferConfirm,
    kDescription
  };
  enum class OneRead { kNothing, kStatus, kConfiguration1, kConfiguration2 };
  struct State {
    Image image;
    Sectors sectors = Sectors::kSmallAtBottom;
    std::set<uint64_t> worn;
    FlashFaults faults;
    PlannedFaults<FlashFaults> planned_faults;
    Mode mode = Mode::kArray;
    OneRead one_read = OneRead::kNothing;
    uint16_t failures = 0;
    Nanoseconds busy_until = 0;
    uint64_t buffer_sector = 0, buffer_line = 0;
    uint32_t words_left = 0;
    std::vector<std::byte> buffer;
  };
  struct Sector {
    uint64_t start, size;
  };

  Sector sector_at(uint64_t address) const;
  uint64_t command_block(uint64_t address) const;
  uint16_t status() const;
  uint16_t configuration(OneRead which) const;
  uint16_t described_word(uint64_t address) const;
  void command(uint64_t address, uint16_t word);
  void take_buffer_word(uint64_t address, uint16_t word);
  void program(uint64_t address, std::span<const std::byte> bytes, Nanoseconds time);
  void erase(uint64_t address);
  void fail(uint16_t bits);
  void be_busy(Nanoseconds time, const FlashFaults &faults) {
    state_.busy_until = faults.stays_busy ? kForever : clock_.now() + time;
  }

  const Shape shape_;
  const Clock &clock_;
  State state_;
};

}  // namespace tarn::simboard
