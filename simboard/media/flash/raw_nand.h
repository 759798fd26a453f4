// A parallel NAND chip with one chip enable line, without error correction. In its image each page is followed by its
// spare area, as `nanddump --oob` writes it. As in real chips, the pages of a block must be programmed in order,
// programming only clears bits, and the chip must not be accessed while it is busy.
#pragma once

#include <any>
#include <array>
#include <filesystem>
#include <map>
#include <set>
#include <string_view>
#include <vector>

#include "simboard/clock.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"
#include "simboard/rules.h"

namespace tarn::simboard {

struct RawNandShape {
  enum class ParameterPage { kNone, kOnfi, kJedec };

  std::string_view name;
  std::array<uint8_t, 8> id;
  uint32_t page, spare, pages_per_block, blocks;
  unsigned lines;     // of the data bus: 8 or 16
  unsigned ecc_bits;  // to be corrected in 512 bytes, according to the manufacturer
  ParameterPage parameters;
  unsigned fastest_mode;  // of the asynchronous timing modes

  uint32_t pitch() const { return page + spare; }
  uint64_t size() const { return uint64_t(pitch()) * pages_per_block * blocks; }
};

// Find a chip by its name, such as "ONFI-1G-X8", or by the size of its image. Throw if there is none.
const RawNandShape &raw_nand_shape(std::string_view name);
const RawNandShape &raw_nand_shape(uint64_t image_size);
// The parameter page, with which the chip describes itself, in three copies. Empty if the chip has none.
std::vector<std::byte> parameter_pages(const RawNandShape &shape);

// One cycle on the bus. The chip reports cycles that are too fast for it; callers that don't know the times leave them
// at 0.
struct NandCycle {
  Nanoseconds now = 0;
  uint32_t strobe = 0, length = 0;  // picoseconds: read or write enable low, and the whole cycle
};

class RawNand {
 public:
  // A blank image has no marks of bad blocks.
  RawNand(const RawNandShape &shape, Image image);
  explicit RawNand(const RawNandShape &shape) : RawNand(shape, Image(shape.size(), std::byte(0xff))) {}
  // The size of the file determines the kind of chip; a missing file is created as a blank chip of 128 MiB.
  explicit RawNand(const std::filesystem::path &file);

  const RawNandShape &shape() const { return shape_; }
  Image &image() { return state_.image; }
  uint64_t page_offset(uint32_t block, uint32_t page) const {  // in the image
    return (uint64_t(block) * shape_.pages_per_block + page) * shape_.pitch();
  }

  void mark_factory_bad(uint32_t block);
  void wear_out(uint32_t block) { state_.worn.insert(block); }  // can be read, but no longer be programmed or erased
  FlashFaults &faults() { return state_.faults; }
  PlannedFaults<FlashFaults> &planned_faults() { return state_.planned_faults; }
  // Inverts a bit until the block is erased. Columns after the end of the page are in the spare area.
  void flip_bit(uint32_t block, uint32_t page, uint32_t column, unsigned bit);
  std::vector<std::byte> &parameters() { return state_.parameters; }  // to damage them

  // The chip is enabled for each of these cycles.
  void command(const NandCycle &cycle, uint8_t opcode);
  void address(const NandCycle &cycle, uint8_t byte);
  uint16_t read(const NandCycle &cycle);
  void write(const NandCycle &cycle, uint16_t value);

  // The ready/busy line, and when it rises.
  bool is_ready(Nanoseconds now) const { return now >= state_.busy_until; }
  Nanoseconds ready_at() const { return state_.busy_until; }
  void set_write_protect(bool active) { state_.write_protected = active; }  // the pin

  void connect(PowerSupply &supply) { state_.image.set_power(&supply); }
  void set_powered(bool on);
  std::any save() const { return state_; }
  void restore(const std::any &saved) { state_ = std::any_cast<const State &>(saved); }

  Rules *rules = nullptr;  // set when the chip is connected to the board

 private:
  enum class Output : uint8_t { kNothing, kStatus, kId, kParameters, kFeature, kPage };
  struct State {
    Image image;
    bool write_protected = false, failed = false, was_reset = false;
    Nanoseconds busy_until = 0;
    std::map<uint8_t, std::array<uint8_t, 4>> features;
    std::set<uint32_t> worn;
    FlashFaults faults;
    PlannedFaults<FlashFaults> planned_faults;
    std::map<uint32_t, uint32_t> next_page;  // by block; filled in when first needed
    std::map<uint32_t, unsigned> programs;   // by page, since its block was erased
    std::vector<std::byte> parameters;

    uint8_t opcode = 0;
    unsigned address_bytes = 0;
    Output output = Output::kNothing, data_output = Output::kNothing;  // the latter is restored after a status read
    uint32_t row = 0, column = 0;                                      // the column counts bytes
    std::vector<std::byte> page;                                       // the chip's page register
    std::array<uint8_t, 8> answer{};
    uint8_t feature = 0;
  };

  struct AddressBytes {
    unsigned column, row;
    unsigned total() const { return column + row; }
  };

  explicit RawNand(Image image);
  AddressBytes expected_address(uint8_t opcode) const;
  unsigned bytes_per_cycle() const { return shape_.lines / 8; }
  bool check_cycle(const NandCycle &cycle, const char *what);
  void check_speed(const NandCycle &cycle);
  void be_busy(const NandCycle &cycle, Nanoseconds time, const FlashFaults &faults = {}) {
    state_.busy_until = faults.stays_busy ? kForever : cycle.now + time;
  }
  void give(Output output);
  void address_complete(const NandCycle &cycle);
  void prepare_id(uint8_t address);
  void reset(const NandCycle &cycle);
  void load_page(const FlashFaults &faults);
  bool program_page(const FlashFaults &faults);
  bool erase_block(const FlashFaults &faults);
  uint32_t &next_page(uint32_t block);
  void broken_rule(const std::string &what) {
    if (rules) rules->violation("NAND", what);
  }

  const RawNandShape shape_;
  State state_;
};

}  // namespace tarn::simboard
