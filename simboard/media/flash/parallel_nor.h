// A memory-mapped bank of parallel NOR flash: one chip of 16 bits, or two side by side. The chips use one of the two
// usual command sets, and describe themselves by the common flash interface (CFI).
#pragma once

#include <array>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

// One chip as its data sheet describes it.
struct ParallelNorKind {
  enum class Language { kStatusRegister, kToggleBits } language;
  uint16_t manufacturer, device;
  std::array<uint16_t, 2> further_device;  // toggle-bit chips have a device number of three words
  struct Region {
    uint32_t blocks, block_size;  // bytes
  };
  std::vector<Region> regions;  // from the lowest address up
  uint16_t buffer_size;         // bytes

  uint64_t size() const;
  static const ParallelNorKind kStatusRegister16M, kToggleBits32M;
};

// The state of one chip. Its addresses count words of 16 bits.
struct ParallelNorChip {
  enum class Mode : uint8_t { kArray, kId, kQuery, kStatus, kFailed };
  // How far a sequence of commands has come.
  enum class Step : uint8_t {
    kNone,
    kUnlocked1,
    kUnlocked2,
    kEraseSetup,
    kEraseUnlocked1,
    kEraseUnlocked2,
    kEraseConfirm,
    kLock,
    kProgram,
    kBufferCount,
    kBufferData,
    kBufferConfirm,
  };
  Mode mode = Mode::kArray;
  Step step = Step::kNone;
  uint8_t status = 0;  // error bits
  Nanoseconds busy_until = 0;
  uint32_t reads = 0;  // counted for the toggle bit
  uint32_t buffer_block = 0, buffer_left = 0;
  std::vector<std::pair<uint32_t, uint16_t>> buffer;
  std::vector<bool> locked;
  FlashFaults faults;
};

struct ParallelNorState {
  Image image;
  std::vector<ParallelNorChip> chips;
};

class ParallelNor : public StatefulPeripheral<ParallelNorState> {
 public:
  // The image has the size of all chips together.
  ParallelNor(uint64_t base, const ParallelNorKind &kind, Image image, Clock &clock, PowerSupply &power);

  Image &image() { return state.image; }
  FlashFaults &faults(size_t chip = 0) { return state.chips.at(chip).faults; }
  void lock(uint32_t block, size_t chip = 0) { state.chips.at(chip).locked.at(block) = true; }

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override;

 private:
  using Chip = ParallelNorChip;
  struct Block {
    uint32_t number, start, size;  // `start` and `size` in bytes, within the chip
  };

  Block block_at(uint32_t word) const;
  uint16_t stored(size_t chip, uint32_t word) const;
  uint16_t read_word(size_t chip, uint32_t word);
  void write_word(size_t chip, uint32_t word, uint16_t value);
  void command_with_status(size_t chip, uint32_t word, uint16_t value);
  void command_with_toggling(size_t chip, uint32_t word, uint16_t value);
  uint8_t described(uint32_t word) const;

  bool is_busy(const Chip &chip) const;
  void be_busy(Chip &chip, Nanoseconds time) { chip.busy_until = clock_.now() + time; }
  void program(size_t chip, const std::vector<std::pair<uint32_t, uint16_t>> &words);
  void erase(size_t chip, Block block);
  void fail(Chip &chip, uint8_t status);

  const ParallelNorKind kind_;
  Clock &clock_;
};

}  // namespace tarn::simboard
