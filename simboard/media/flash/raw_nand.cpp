// See raw_nand.h.
#include "simboard/media/flash/raw_nand.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "simboard/media/flash/nand_pages.h"

namespace tarn::simboard {

using ParameterPage = RawNandShape::ParameterPage;

namespace {

// Longer operations take two opcodes with the address and data between them, such as kProgram and
// kProgramConfirm. RawNand::command() matches the second with the first through state_.opcode.
enum Opcode : uint8_t {
  kRead = 0x00,
  kChangeReadColumn = 0x05,
  kProgramConfirm = 0x10,
  kReadConfirm = 0x30,
  kErase = 0x60,
  kReadStatus = 0x70,
  kProgram = 0x80,
  kChangeWriteColumn = 0x85,
  kReadId = 0x90,
  kEraseConfirm = 0xd0,
  kColumnConfirm = 0xe0,
  kReadParameters = 0xec,
  kGetFeatures = 0xee,
  kSetFeatures = 0xef,
  kReset = 0xff,
};

// A ready, unprotected chip answers 0x60 | 0x80 = 0xe0, and 0xe1 after a failure. While it is
// busy, both bits of kReady are 0.
constexpr uint8_t kFailed = 1 << 0, kReady = 3 << 5, kNotProtected = 1 << 7;
constexpr uint8_t kTimingMode = 0x01;  // feature
constexpr uint8_t kOnfiSignature = 0x20, kJedecSignature = 0x40;

constexpr Nanoseconds kReadTime = 25 * kMicrosecond, kProgramTime = 200 * kMicrosecond, kEraseTime = 700 * kMicrosecond,
                      kFeatureTime = kMicrosecond, kResetTime = 5 * kMicrosecond, kLongResetTime = 500 * kMicrosecond;

// Counted for each page since its block was erased: the fifth attempt fails. onfi_pages() tells
// the host the same number, so change both together.
constexpr unsigned kProgramsOfPage = 4;
constexpr std::byte kBlank{0xff};

// The shortest bus cycles of each timing mode, in picoseconds.
constexpr struct {
  // The mode is the index, so a shape's fastest_mode must be at most 5.
  uint32_t strobe, length;
} kShortestCycles[] = {{50000, 100000}, {25000, 45000}, {17000, 35000}, {15000, 30000}, {12000, 25000}, {10000, 20000}};

std::string hex(uint8_t opcode) {
  char text[8];
  snprintf(text, sizeof text, "0x%02x", opcode);
  return text;
}

// A new file gets (2048 + 64) * 64 * 1024 = 138412032 bytes, so that the lookup by size then finds
// this chip again.
Image image_of(const std::filesystem::path &file) {
  return Image(file, Image::Changes::kWrittenToFile,
               std::filesystem::exists(file) ? 0 : raw_nand_shape("ONFI-1G-X8").size(), kBlank);
}

}  // namespace

RawNand::RawNand(const RawNandShape &shape, Image image) : shape_(shape) {
  if (image.size() != shape.size())
    throw std::runtime_error("the image of a " + std::string(shape.name) + " must have " +
                             std::to_string(shape.size()) + " bytes, with the spare areas");
  state_.image = std::move(image);
  state_.parameters = parameter_pages(shape);
  // Also gives the page register its size, on which load_page() and program_page() rely.
  set_powered(true);
}

RawNand::RawNand(const std::filesystem::path &file) : RawNand(image_of(file)) {}
// Chips of the same size can't be told apart: the first in the table wins. A file never becomes
// ONFI-2G-X16, for example, because ONFI-2G-X8 is just as large.
RawNand::RawNand(Image image) : RawNand(raw_nand_shape(image.size()), image) {}

void RawNand::mark_factory_bad(uint32_t block) {
  const std::byte mark{0};
  // The mark is the first spare byte of the first two pages. It goes straight into the image, past
  // the rules for programming, and lasts because erase_block() refuses worn blocks.
  for (uint32_t page : {0, 1}) state_.image.write(page_offset(block, page) + shape_.page, std::span(&mark, 1));
  wear_out(block);
}

// Works on the image, so flipping the same bit twice restores it. The bit must be 0 to 7, and the
// column must be below the pitch, or it lies in another page.
void RawNand::flip_bit(uint32_t block, uint32_t page, uint32_t column, unsigned bit) {
  std::byte byte;
  state_.image.read(page_offset(block, page) + column, std::span(&byte, 1));
  byte ^= std::byte(1 << bit);
  state_.image.write(page_offset(block, page) + column, std::span(&byte, 1));
}

// Switching on and off do the same: they clear what a chip forgets without power. The cells, worn
// blocks, program counts, faults and the write-protect pin stay.
void RawNand::set_powered(bool) {
  state_.was_reset = state_.failed = false;
  state_.busy_until = 0;
  state_.features.clear();
  state_.next_page.clear();  // a write may have been cut short
  // kReset takes neither address nor data, so that cycles of either kind before the first command
  // are reported.
  state_.opcode = kReset;
  state_.address_bytes = 0;
  state_.output = state_.data_output = Output::kNothing;
  state_.page.assign(shape_.pitch(), kBlank);
}

// --- Cycles on the bus ---

bool RawNand::check_cycle(const NandCycle &cycle, const char *what) {
  // Too fast a cycle is reported but still carried out. On a busy chip the result is false, and
  // the callers then drop the cycle.
  check_speed(cycle);
  if (is_ready(cycle.now)) return true;
  if (state_.busy_until == kForever) return false;  // a simulated fault, not a mistake of the firmware
  broken_rule(std::string(what) + " while it is busy with command " + hex(state_.opcode));
  return false;
}

void RawNand::check_speed(const NandCycle &cycle) {
  if (!cycle.length) return;
  bool has_features = shape_.parameters == ParameterPage::kOnfi;
  auto chosen = state_.features.find(kTimingMode);
  // With ONFI parameters the mode starts at 0, with cycles of 100 ns, until the host sets the
  // feature; a value of 7 counts as 5 if that is the fastest. Other chips are held to their
  // fastest mode from the start.
  unsigned mode = !has_features                     ? shape_.fastest_mode
                  : chosen == state_.features.end() ? 0
                                                    : std::min<unsigned>(chosen->second[0], shape_.fastest_mode);
  auto &shortest = kShortestCycles[mode];
  if (cycle.strobe < shortest.strobe || cycle.length < shortest.length)
    broken_rule("a bus cycle of " + std::to_string(cycle.length / 1000) + " ns, " +
                std::to_string(cycle.strobe / 1000) + " of them strobe, is too fast for timing mode " +
                std::to_string(mode));
}

void RawNand::give(Output output) {
  // Both are set, because a status read replaces output alone; kRead or kColumnConfirm later
  // brings data_output back.
  state_.output = state_.data_output = output;
  state_.column = 0;
}

// How many bytes of column and of row follow a command.
RawNand::AddressBytes RawNand::expected_address(uint8_t opcode) const {
  // 1024 blocks of 64 pages are exactly 0x10000 rows, which fit in two bytes; 2048 blocks need a
  // third.
  unsigned row_bytes = uint64_t(shape_.blocks) * shape_.pages_per_block > 0x10000 ? 3 : 2;
  switch (opcode) {
    case kRead:
    case kProgram: return {2, row_bytes};
    case kErase: return {0, row_bytes};
    case kChangeReadColumn:
    case kChangeWriteColumn: return {2, 0};
    case kReadId:
    case kReadParameters:
    case kGetFeatures:
    case kSetFeatures: return {1, 0};
    default: return {0, 0};
  }
}

void RawNand::command(const NandCycle &cycle, uint8_t opcode) {
  // Neither the opcode nor the count of address bytes changes, so a status read can come in the
  // middle of another command, and while the chip is busy.
  if (opcode == kReadStatus) {
    check_speed(cycle);
    state_.output = Output::kStatus;
    return;
  }
  // Comes before the check for busy, because a reset also ends a running operation, even one that
  // a fault made endless.
  if (opcode == kReset) return reset(cycle);
  if (!check_cycle(cycle, "a command comes")) return;
  if (!state_.was_reset) broken_rule("the first command after power-on is not a reset");

  // From here on `first` is the previous command. A confirmation is judged by the address bytes
  // that followed it: after 3 of the 4 bytes of a read, kReadConfirm is reported and loads
  // nothing.
  uint8_t first = std::exchange(state_.opcode, opcode);
  bool is_complete = state_.address_bytes == expected_address(first).total();
  bool programs = first == kProgram || first == kChangeWriteColumn;
  auto belongs = [&](bool fits) {
    if (!fits || !is_complete)
      broken_rule("command " + hex(opcode) + " does not belong after " + hex(first) + " with " +
                  std::to_string(state_.address_bytes) + " address bytes");
    return fits && is_complete;
  };
  auto begin = [&](MediumOperation operation) { return state_.planned_faults.during(operation, state_.faults); };
  FlashFaults faults;
  switch (opcode) {
    case kReadConfirm:
      if (!belongs(first == kRead)) return;
      // The register is filled at once; the busy time keeps the host from reading it too early.
      load_page(faults = begin(kReads));
      be_busy(cycle, kReadTime, faults);
      break;
    case kColumnConfirm:
      if (belongs(first == kChangeReadColumn)) state_.output = state_.data_output;
      break;
    case kProgramConfirm:
      if (!belongs(programs)) return;
      // The status shows a failure when the busy time is over, until the next accepted program or
      // erase, or a reset.
      state_.failed = !program_page(faults = begin(kWrites));
      be_busy(cycle, kProgramTime, faults);
      break;
    case kEraseConfirm:
      if (!belongs(first == kErase)) return;
      state_.failed = !erase_block(faults = begin(kErases));
      be_busy(cycle, kEraseTime, faults);
      break;
    case kChangeWriteColumn: belongs(programs); break;
    case kProgram:
      // Bytes that the host doesn't send stay 0xff and so leave their cells as they are.
      // kChangeWriteColumn doesn't clear the register, so several parts of a page can be sent
      // before one confirmation.
      std::ranges::fill(state_.page, kBlank);
      state_.output = Output::kNothing;
      break;
    // After polling the status, kRead without an address returns to the data, at the column where
    // reading stopped.
    case kRead: state_.output = state_.data_output; break;
    default: state_.output = Output::kNothing; break;
  }
  state_.address_bytes = 0;
}

void RawNand::address(const NandCycle &cycle, uint8_t byte) {
  if (!check_cycle(cycle, "an address comes")) return;
  AddressBytes expected = expected_address(state_.opcode);
  if (state_.address_bytes == expected.total())
    return broken_rule("command " + hex(state_.opcode) + " takes " + std::to_string(expected.total()) +
                       " address bytes");
  // Column and row are cleared by their own first byte, not by the command, which keeps the row
  // during a change of column. The lowest byte comes first: on an 8-bit chip with two row bytes,
  // 00 08 05 00 after kRead is column 0x0800 in row 5.
  if (!state_.address_bytes && expected.column) state_.column = 0;
  if (state_.address_bytes == expected.column) state_.row = 0;
  if (state_.address_bytes < expected.column) state_.column |= uint32_t(byte) << 8 * state_.address_bytes;
  else state_.row |= uint32_t(byte) << 8 * (state_.address_bytes - expected.column);
  if (++state_.address_bytes == expected.total()) address_complete(cycle);
}

void RawNand::address_complete(const NandCycle &cycle) {
  // Rows past the end wrap around: with 131072 pages, row 0x20005 is row 5.
  state_.row %= shape_.blocks * shape_.pages_per_block;
  uint8_t argument = uint8_t(state_.column);
  switch (state_.opcode) {
    case kRead:
    case kProgram:
    case kChangeReadColumn:
    case kChangeWriteColumn:
      // Parameters are transferred byte by byte even on a 16-bit bus.
      if (state_.opcode != kChangeReadColumn || state_.data_output == Output::kPage) state_.column *= bytes_per_cycle();
      break;
    case kReadId: prepare_id(argument); break;
    case kReadParameters:
      if (argument != (shape_.parameters == ParameterPage::kJedec ? kJedecSignature : 0)) break;
      give(Output::kParameters);
      be_busy(cycle, kReadTime);
      break;
    case kGetFeatures:
    case kSetFeatures:
      state_.feature = argument;
      give(Output::kFeature);
      if (state_.opcode == kGetFeatures) be_busy(cycle, kFeatureTime);
      break;
  }
}

// The signature tells which kind of parameter page the chip has.
void RawNand::prepare_id(uint8_t address) {
  constexpr std::string_view kOnfi = "ONFI", kJedec = "JEDEC";
  auto put = [&](auto bytes) {
    state_.answer = {};
    std::ranges::copy(bytes, state_.answer.begin());
  };
  // A chip without the requested signature answers with its ID, as it does for other addresses.
  if (address == kOnfiSignature && shape_.parameters == ParameterPage::kOnfi) put(kOnfi);
  else if (address == kJedecSignature && shape_.parameters == ParameterPage::kJedec) put(kJedec);
  else put(shape_.id);
  give(Output::kId);
}

void RawNand::reset(const NandCycle &cycle) {
  check_speed(cycle);
  // is_ready() looks at the old busy_until before be_busy() replaces it. Cells that the
  // interrupted operation has changed stay changed.
  be_busy(cycle, is_ready(cycle.now) ? kResetTime : kLongResetTime);
  state_.was_reset = true;
  state_.failed = false;
  // The other features survive a reset, but not set_powered().
  state_.features.erase(kTimingMode);
  state_.opcode = kReset;
  state_.address_bytes = 0;
  give(Output::kNothing);
}

uint16_t RawNand::read(const NandCycle &cycle) {
  // Doesn't move the column, so the status can be polled between data reads. The failure bit is
  // held back until the chip is ready.
  if (state_.output == Output::kStatus) {
    check_speed(cycle);
    return uint16_t((is_ready(cycle.now) ? kReady | (state_.failed ? kFailed : 0) : 0) |
                    (state_.write_protected ? 0 : kNotProtected));
  }
  if (!check_cycle(cycle, "data is read")) return 0xffff;
  auto next = [&](auto &bytes) { return state_.column < bytes.size() ? uint8_t(bytes[state_.column++]) : 0xff; };
  switch (state_.output) {
    case Output::kId: return next(state_.answer);
    case Output::kParameters: return next(state_.parameters);
    case Output::kFeature: return next(state_.features[state_.feature]);
    // A 16-bit chip gives two bytes in a cycle, the lower column in the low half: 34 12 in the
    // register is read as 0x1234.
    case Output::kPage: {
      uint16_t low = next(state_.page);
      return shape_.lines == 8 ? low : uint16_t(low | next(state_.page) << 8);
    }
    default: return 0xffff;
  }
}

void RawNand::write(const NandCycle &cycle, uint16_t value) {
  if (!check_cycle(cycle, "data is written")) return;
  if (state_.opcode == kSetFeatures) {
    auto &feature = state_.features[state_.feature];
    if (state_.column < feature.size()) feature[state_.column++] = uint8_t(value);
    if (state_.column == feature.size()) be_busy(cycle, kFeatureTime);
    return;
  }
  bool programs = state_.opcode == kProgram || state_.opcode == kChangeWriteColumn;
  if (!programs || state_.address_bytes != expected_address(state_.opcode).total())
    return broken_rule("data is written after command " + hex(state_.opcode));
  for (unsigned i = 0; i < bytes_per_cycle(); i++, state_.column++)
    if (state_.column < state_.page.size()) state_.page[state_.column] = std::byte(uint8_t(value >> 8 * i));
}

// --- Cells ---

void RawNand::load_page(const FlashFaults &faults) {
  state_.image.read(uint64_t(state_.row) * shape_.pitch(), state_.page);
  // Inverts two bits in every fifth byte, over 200 in 512 bytes, far more than the ecc_bits of the
  // shapes. The image and the spare area stay intact.
  if (faults.unreadable)
    for (uint32_t i = 0; i < shape_.page; i += 5) state_.page[i] ^= std::byte(0x24);
  state_.output = state_.data_output = Output::kPage;
}

bool RawNand::program_page(const FlashFaults &faults) {
  // Protection doesn't count as a failure: nothing changes, and the host can tell from the missing
  // kNotProtected bit.
  if (state_.write_protected) return true;
  uint32_t block = state_.row / shape_.pages_per_block, page = state_.row % shape_.pages_per_block;
  // Marks in the spare area can be programmed out of order, and often even in a worn-out block.
  bool has_data = !is_blank(std::span(state_.page).first(shape_.page));
  // The last page programmed may be programmed again, earlier ones not: when pages 0 to 5 are
  // used, next_page() is 6, page 5 passes and page 4 fails.
  if (has_data && (state_.worn.contains(block) || page + 1 < next_page(block))) return false;
  if (++state_.programs[state_.row] > kProgramsOfPage) return false;
  // Some chips are delivered with an ECC of their own switched on, which the ID tells. It can be switched off.
  constexpr uint8_t kMicron = 0x2c, kOwnEcc = 0x80, kArrayMode = 0x90, kEccOn = 0x08;
  auto mode = state_.features.find(kArrayMode);
  bool adds_parity = shape_.id[0] == kMicron && (shape_.id[4] & kOwnEcc) &&
                     (mode == state_.features.end() || mode->second[0] & kEccOn);
  // Overwrites the second half of every 16 spare bytes, whatever the host sent there: bytes 8 to
  // 15, 24 to 31 and so on. A fixed pattern stands for the parity.
  if (has_data && adds_parity)
    for (uint32_t place = shape_.page; place < shape_.pitch(); place += 16)
      std::fill_n(state_.page.begin() + place + 8, 8, std::byte(0x5a));
  std::vector<std::byte> cells(shape_.pitch());
  uint64_t offset = page_offset(block, page);
  state_.image.read(offset, cells);
  // After a failure, the page holds a mixture of old and new data.
  const size_t programmed = faults.program_fails ? cells.size() / 2 : cells.size();
  // Ones can become zeros but not the reverse: 0x3c over 0xf0 gives 0x30.
  for (size_t i = 0; i < programmed; i++) cells[i] &= state_.page[i];
  if (has_data) next_page(block) = std::max(next_page(block), page + 1);
  // The power may be cut in the middle of a page.
  state_.image.program(offset, cells, shape_.pitch() / 4);
  return !faults.program_fails;
}

bool RawNand::erase_block(const FlashFaults &faults) {
  if (state_.write_protected) return true;
  uint32_t block = state_.row / shape_.pages_per_block;
  // A failed erase leaves the block as it was, with its program counts and its next page.
  if (faults.erase_fails || state_.worn.contains(block)) return false;
  state_.image.fill(page_offset(block, 0), uint64_t(shape_.pitch()) * shape_.pages_per_block, kBlank,
                    shape_.pitch() * 8);
  state_.next_page[block] = 0;
  // The map is sorted by row: for block 2 of 64 pages, this drops rows 128 to 191.
  state_.programs.erase(state_.programs.lower_bound(block * shape_.pages_per_block),
                        state_.programs.lower_bound((block + 1) * shape_.pages_per_block));
  return true;
}

uint32_t &RawNand::next_page(uint32_t block) {
  // The image is searched at the first use of a block after power-on, so existing data counts as
  // programmed. Callers move the limit through the reference.
  auto [found, is_new] = state_.next_page.try_emplace(block, 0);
  if (is_new)
    found->second =
        first_free_page(state_.image, page_offset(block, 0), shape_.pages_per_block, shape_.page, shape_.pitch());
  return found->second;
}

}  // namespace tarn::simboard
