// A serial NAND chip: pages are transferred through a cache in the chip, which also corrects bit errors. In its image
// each page is followed by its spare area. As in real chips, the pages of a block must be programmed in order,
// programming only clears bits, and commands are ignored if the chip is busy or doesn't allow them.
#pragma once

#include <array>
#include <map>
#include <set>
#include <string_view>
#include <vector>

#include "simboard/media/chips/spi_chip.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"

namespace tarn::simboard {

struct SpiNandShape {
  // How the chip reports the number of corrected bits. This depends on the manufacturer.
  enum class EccReport { kTwoBits, kGigaDeviceQ4, kGigaDeviceQ5, kMacronix, kMicron, kToshiba, kWinbond };
  // When reads ignore the column and continue with the next page, depending on a bit of the configuration register.
  enum class Continuous { kNever, kUnlessBit3, kWithBit0 };
  enum class DieSelect { kNone, kRegister, kCommand };

  std::string_view name;
  uint8_t maker, device;
  uint32_t page, spare, blocks;  // blocks of one die
  unsigned planes, dies, ecc_bits;
  EccReport report;
  // Where the spare area holds the parity of the n-th 512 bytes. The size is 0 if the parity isn't visible.
  uint32_t parity_offset, parity_stride, parity_size;
  Continuous continuous;
  DieSelect die_select;
  bool has_quad_enable;
  uint8_t quad_dummy_clocks;  // of 0xEB; 0: no such command
  uint32_t pages_per_block = 64;

  uint32_t pitch() const { return page + spare; }
  uint64_t size() const { return uint64_t(pitch()) * pages_per_block * blocks * dies; }
};

// Finds a chip by its part number, such as "W25N01GV". Throws if there is none.
const SpiNandShape &spi_nand_shape(std::string_view name);

class SpiNand : public SpiChip {
 public:
  // A blank image has no marks of bad blocks.
  SpiNand(const SpiNandShape &shape, Image image);
  explicit SpiNand(const SpiNandShape &shape) : SpiNand(shape, Image(shape.size(), std::byte(0xff))) {}

  const SpiNandShape &shape() const { return shape_; }
  unsigned &selected_die() { return state_.die; }
  Image &image() { return state_.image; }
  uint64_t page_offset(uint32_t block, uint32_t page) const {  // in the image
    return (uint64_t(block) * shape_.pages_per_block + page) * shape_.pitch();
  }

  // Block numbers continue from one die to the next.
  void mark_factory_bad(uint32_t block);
  void wear_out(uint32_t block) { state_.worn.insert(block); }  // can be read, but no longer be programmed or erased
  FlashFaults &faults() { return state_.faults; }
  PlannedFaults<FlashFaults> &planned_faults() { return state_.planned_faults; }
  // Makes `count` bits of a page read wrong until its block is erased, all in the same 512 bytes.
  void flip_bits(uint32_t block, uint32_t page, unsigned count) { state_.flipped[row(block, page)] = count; }

  void select(const SpiWires &wires) override;
  void deselect(const SpiWires &wires) override;
  void transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) override;
  void wait(const SpiWires &wires, unsigned clocks) override;
  void connect(PowerSupply &supply) override { state_.image.set_power(&supply); }
  void set_powered(bool on) override;
  std::any save() const override { return state_; }
  void restore(const std::any &saved) override { state_ = std::any_cast<const State &>(saved); }

 private:
  struct Die {
    uint8_t protection = 0x38, configuration = 0x10, status = 0, status2 = 0, most_flips = 0, flips = 0;
    bool write_enabled = false;
    Nanoseconds busy_until = 0;
    uint32_t loaded_row = 0;
    std::vector<std::byte> cache[2];  // of each plane
  };
  struct State {
    Image image;
    std::array<Die, 2> dies;
    unsigned die = 0;
    std::set<uint32_t> worn;
    FlashFaults faults;
    PlannedFaults<FlashFaults> planned_faults;
    std::map<uint32_t, unsigned> flipped;    // by row
    std::map<uint32_t, uint32_t> next_page;  // by block; filled in when first needed
    // The command that is being received.
    bool selected = false, ignored = false;
    uint8_t opcode = 0;
    unsigned bytes = 0;  // of the command and its address
    uint32_t address = 0;
    int dummy_clocks = 0;
    uint32_t position = 0;  // in the data
    uint8_t value = 0;
  };
  struct Command;

  static const Command *find(uint8_t opcode);
  uint32_t row(uint32_t block, uint32_t page) const { return block * shape_.pages_per_block + page; }
  Die &die() { return state_.dies[state_.die]; }
  bool is_busy(Nanoseconds now) { return now < die().busy_until; }
  uint32_t image_row(uint32_t row) const { return row + state_.die * shape_.blocks * shape_.pages_per_block; }

  std::byte exchange(const SpiWires &wires, std::byte out);
  void begin_command(const SpiWires &wires, uint8_t opcode);
  void begin_data();
  std::byte data_byte(std::byte out);
  std::byte cached_byte();
  uint8_t read_feature(uint8_t number, Nanoseconds now);
  void write_feature(uint8_t number, uint8_t value);
  void reset(Nanoseconds now);
  void finish_command(Nanoseconds now);
  void be_busy(Nanoseconds now, Nanoseconds time, const FlashFaults &faults) {
    die().busy_until = faults.stays_busy ? kForever : now + time;
  }
  FlashFaults load_page(uint32_t row);
  void correct(uint32_t row, std::vector<std::byte> &page, bool unreadable);
  void report_flips(unsigned flips, bool lost);
  void add_parity(std::vector<std::byte> &page) const;
  bool parity_fits(const std::vector<std::byte> &page) const;
  void program_page(uint32_t row, Nanoseconds now);
  void erase_block(uint32_t row, Nanoseconds now);
  bool may_change(uint8_t failure);
  uint32_t &next_page(uint32_t block);
  void broken_rule(const std::string &what) {
    if (rules) rules->violation("SPI NAND", what);
  }

  const SpiNandShape shape_;
  State state_;
};

}  // namespace tarn::simboard
