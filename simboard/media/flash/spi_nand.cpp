// See spi_nand.h.
#include "simboard/media/flash/spi_nand.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>
#include <string>

#include "simboard/media/flash/nand_pages.h"

namespace tarn::simboard {

namespace {

using Shape = SpiNandShape;
using Report = Shape::EccReport;
using Continuous = Shape::Continuous;
using DieSelect = Shape::DieSelect;

// The bytes that are corrected together; each step has its own parity in the spare area.
constexpr uint32_t kStep = 512;

constexpr Shape kShapes[] = {
    // Columns: name, manufacturer, device, page, spare, blocks, planes, dies, correctable bits, how their number is
    // reported, parity (offset, distance, size), continuous reading, selection of the die, quad enable bit, dummy
    // clocks of command 0xeb.
    {"GD5F1GQ4UExxG", 0xc8, 0xd1, 2048, 128, 1024, 1, 1, 8, Report::kGigaDeviceQ4, 64, 16, 16, Continuous::kNever,
     DieSelect::kNone, true, 2},
    {"GD5F1GQ5UExxG", 0xc8, 0x51, 2048, 128, 1024, 1, 1, 4, Report::kGigaDeviceQ5, 64, 16, 16, Continuous::kNever,
     DieSelect::kNone, true, 4},
    {"MX35LF1GE4AB", 0xc2, 0x12, 2048, 64, 1024, 1, 1, 4, Report::kMacronix, 0, 0, 0, Continuous::kNever,
     DieSelect::kNone, true, 0},
    {"MX35LF2GE4AB", 0xc2, 0x22, 2048, 64, 2048, 2, 1, 4, Report::kTwoBits, 0, 0, 0, Continuous::kNever,
     DieSelect::kNone, true, 0},
    {"MT29F2G01ABAGD", 0x2c, 0x24, 2048, 128, 2048, 2, 1, 8, Report::kMicron, 64, 16, 16, Continuous::kNever,
     DieSelect::kNone, false, 4},
    {"MT29F4G01ADAGD", 0x2c, 0x36, 2048, 128, 2048, 2, 2, 8, Report::kMicron, 64, 16, 16, Continuous::kNever,
     DieSelect::kRegister, false, 4},
    {"MT29F4G01ABAFD", 0x2c, 0x34, 4096, 256, 2048, 1, 1, 8, Report::kMicron, 128, 16, 16, Continuous::kWithBit0,
     DieSelect::kNone, false, 4},
    {"MT29F8G01ADAFD", 0x2c, 0x46, 4096, 256, 2048, 1, 2, 8, Report::kMicron, 128, 16, 16, Continuous::kWithBit0,
     DieSelect::kRegister, false, 4},
    {"TC58CVG0S3HRAIG", 0x98, 0xc2, 2048, 128, 1024, 1, 1, 8, Report::kToshiba, 64, 16, 16, Continuous::kNever,
     DieSelect::kNone, false, 0},
    {"TC58CVG2S0HRAIJ", 0x98, 0xed, 4096, 256, 2048, 1, 1, 8, Report::kToshiba, 128, 16, 16, Continuous::kNever,
     DieSelect::kNone, true, 0},
    {"W25M02GV", 0xef, 0xab, 2048, 64, 1024, 1, 2, 1, Report::kTwoBits, 8, 16, 8, Continuous::kUnlessBit3,
     DieSelect::kCommand, false, 4},
    {"W25N512GV", 0xef, 0xaa, 2048, 64, 512, 1, 1, 1, Report::kTwoBits, 8, 16, 8, Continuous::kUnlessBit3,
     DieSelect::kNone, false, 4},
    {"W25N01GV", 0xef, 0xaa, 2048, 64, 1024, 1, 1, 1, Report::kTwoBits, 8, 16, 8, Continuous::kUnlessBit3,
     DieSelect::kNone, false, 4},
    {"W25N02KV", 0xef, 0xaa, 2048, 128, 2048, 1, 1, 8, Report::kWinbond, 64, 16, 16, Continuous::kUnlessBit3,
     DieSelect::kNone, false, 4},
    {"W25N04KV", 0xef, 0xaa, 2048, 128, 4096, 2, 1, 8, Report::kWinbond, 64, 16, 16, Continuous::kUnlessBit3,
     DieSelect::kNone, false, 4},
};

enum Feature : uint8_t {
  kMostFlips = 0x30,
  kProtection = 0xa0,
  kConfiguration = 0xb0,
  kStatus = 0xc0,
  kDie = 0xd0,
  kStatus2 = 0xf0,
};
// Bit 0 has two uses: it enables four data lines in chips with has_quad_enable, and continuous
// reading in those with Continuous::kWithBit0.
constexpr uint8_t kQuadEnable = 1 << 0, kBuffered = 1 << 3, kCorrects = 1 << 4;
constexpr uint8_t kBusy = 1 << 0, kWriteEnabled = 1 << 1, kEraseFailed = 1 << 2, kProgramFailed = 1 << 3;
constexpr uint8_t kProtected = 0x78, kEccStatus = 0x70;

constexpr Nanoseconds kLoadTime = 60 * kMicrosecond, kProgramTime = 400 * kMicrosecond, kEraseTime = 3 * kMillisecond,
                      kResetTime = 5 * kMicrosecond, kLongResetTime = 500 * kMicrosecond;

// In the column address of a chip with two planes, this bit picks the cache: 0x1800 is column
// 0x800 in cache 1.
constexpr uint32_t kPlaneSelect = 0x1000;

// Computes a hash instead of the parity of a real chip. Hosts can't tell the difference, because they don't know the
// chip's error correction code.
void make_parity(std::span<const std::byte> data, std::span<std::byte> parity) {
  uint64_t hash = 0xcbf29ce484222325;
  for (std::byte byte : data) hash = (hash ^ uint64_t(byte)) * 0x100000001b3;
  // With the top bit clear, no parity byte is 0xff, so the parity of written data can't look
  // erased. Beyond 8 bytes the hash repeats.
  for (size_t i = 0; i < parity.size(); i++) parity[i] = std::byte(uint8_t((hash >> (i % 8 * 8)) & 0x7f));
  // Erased cells read as 0xff in the parity too, so a blank page passes parity_fits() without
  // having been programmed.
  if (is_blank(data)) std::ranges::fill(parity, std::byte(0xff));
}

}  // namespace

// What exchange() must know to follow a command byte by byte. {0x6b, 2, 1, 8, 4, kGives} means two
// address bytes on one line, 8 dummy clocks, then data to the host on four lines. Without
// while_busy, a command is ignored while the chip is busy.
struct SpiNand::Command {
  enum Kind : uint8_t { kPlain, kGives, kTakes };
  uint8_t opcode, address_bytes, address_lines, dummy_clocks, data_lines;
  Kind kind;
  bool while_busy = false;
};

const SpiNand::Command *SpiNand::find(uint8_t opcode) {
  static constexpr Command kCommands[] = {
      {0xff, 0, 1, 0, 1, Command::kPlain, true}, {0x9f, 0, 1, 0, 1, Command::kGives},
      {0x06, 0, 1, 0, 1, Command::kPlain},       {0x04, 0, 1, 0, 1, Command::kPlain},
      {0x0f, 1, 1, 0, 1, Command::kGives, true}, {0x1f, 1, 1, 0, 1, Command::kTakes},
      {0x13, 3, 1, 0, 1, Command::kPlain},       {0x03, 2, 1, 8, 1, Command::kGives},
      {0x0b, 2, 1, 8, 1, Command::kGives},       {0x3b, 2, 1, 8, 2, Command::kGives},
      {0x6b, 2, 1, 8, 4, Command::kGives},       {0xbb, 2, 2, 4, 2, Command::kGives},
      {0xeb, 2, 4, 4, 4, Command::kGives},       {0x02, 2, 1, 0, 1, Command::kTakes},
      {0x32, 2, 1, 0, 4, Command::kTakes},       {0x84, 2, 1, 0, 1, Command::kTakes},
      {0x34, 2, 1, 0, 4, Command::kTakes},       {0x10, 3, 1, 0, 1, Command::kPlain},
      {0xd8, 3, 1, 0, 1, Command::kPlain},       {0x7c, 0, 1, 8, 1, Command::kGives},
      {0xc2, 0, 1, 0, 1, Command::kTakes},
  };
  // nullptr marks an unknown opcode, which begin_command() turns into state_.ignored. That is why
  // the other callers can use the result unchecked.
  auto found = std::ranges::find(kCommands, opcode, &Command::opcode);
  return found == std::end(kCommands) ? nullptr : found;
}

const SpiNandShape &spi_nand_shape(std::string_view name) {
  auto found = std::ranges::find(kShapes, name, &Shape::name);
  if (found == std::end(kShapes)) throw std::runtime_error("there is no SPI NAND " + std::string(name));
  return *found;
}

SpiNand::SpiNand(const SpiNandShape &shape, Image image) : shape_(shape) {
  if (image.size() != shape.size())
    throw std::runtime_error("the image of a " + std::string(shape.name) + " must have " +
                             std::to_string(shape.size()) + " bytes, with the spare areas");
  state_.image = std::move(image);
  set_powered(true);
}

void SpiNand::mark_factory_bad(uint32_t block) {
  const std::byte mark{0};
  state_.image.write(page_offset(block, 0) + shape_.page, std::span(&mark, 1));
  wear_out(block);
}

void SpiNand::set_powered(bool) {
  for (Die &die : state_.dies) {
    die = {};
    // These chips start with continuous reading switched on.
    if (shape_.continuous == Continuous::kWithBit0) die.configuration |= kQuadEnable;
    for (auto &cache : die.cache) cache.assign(shape_.pitch(), std::byte(0xff));
  }
  state_.die = 0;
  state_.selected = false;
}

void SpiNand::select(const SpiWires &) {
  state_.selected = true;
  state_.ignored = false;
  state_.bytes = state_.address = state_.position = state_.value = 0;
  state_.dummy_clocks = 0;
}

void SpiNand::deselect(const SpiWires &wires) {
  // Commands such as load, program and erase act when the chip is deselected, so that one cut
  // short can still be dropped. An ignored command, or a selection without any byte, does nothing.
  if (!state_.selected) return;
  state_.selected = false;
  if (state_.bytes && !state_.ignored) finish_command(wires.now);
}

void SpiNand::transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) {
  // One span may be empty: 0xff is sent in place of out, and the answers are dropped without in.
  // If both are given, they must have the same length.
  for (size_t i = 0; i < std::max(out.size(), in.size()); i++) {
    std::byte answer = exchange(wires, out.empty() ? std::byte(0xff) : out[i]);
    if (!in.empty()) in[i] = answer;
  }
}

void SpiNand::wait(const SpiWires &, unsigned clocks) {
  if (!state_.selected || state_.ignored || !state_.bytes) return;
  // The clocks count against those that the command demands. After the address of 0x6b, 10 clocks
  // instead of 8 leave -2, and 2 clocks on 4 data lines are 2 * 4 / 8 = 1 missed byte.
  state_.dummy_clocks -= int(clocks);
  if (state_.dummy_clocks >= 0) return;
  // Too many dummy clocks: the host misses the first data.
  state_.position += unsigned(-state_.dummy_clocks) * find(state_.opcode)->data_lines / 8;
  state_.dummy_clocks = 0;
}

std::byte SpiNand::exchange(const SpiWires &wires, std::byte out) {
  if (!state_.selected || state_.ignored) return std::byte(0xff);
  if (!state_.bytes) {
    begin_command(wires, uint8_t(out));
    return std::byte(0xff);
  }
  const Command &command = *find(state_.opcode);
  // state_.bytes counts the opcode and the address bytes. It ends one above address_bytes, by
  // which finish_command() recognizes a complete command.
  if (state_.bytes <= command.address_bytes) {
    if (wires.lines != command.address_lines) broken_rule("an address comes on the wrong number of lines");
    // The highest byte comes first: 00 01 40 is row 320.
    state_.address = state_.address << 8 | uint8_t(out);
    if (state_.bytes++ == command.address_bytes) begin_data();
    return std::byte(0xff);
  }
  if (state_.dummy_clocks > 0) {
    // A byte in the dummy phase takes 8 clocks on one line but 2 on four, so 4 dummy clocks of
    // 0xeb pass with two bytes.
    state_.dummy_clocks -= 8 / int(wires.lines);
    return std::byte(0xff);
  }
  if (command.kind != Command::kPlain && wires.lines != command.data_lines)
    broken_rule("data moves on the wrong number of lines");
  // Leaves the position alone, so the host can poll a register within one command.
  if (state_.opcode == 0x0f) return std::byte(read_feature(uint8_t(state_.address), wires.now));
  return data_byte(out);
}

void SpiNand::begin_command(const SpiWires &wires, uint8_t opcode) {
  const Command *command = find(opcode);
  state_.opcode = opcode;
  state_.bytes = 1;
  bool needs_quad = command && command->data_lines == 4 && shape_.has_quad_enable;
  // An ignored command stays so until the next selection, and deselect() doesn't execute it.
  // Opcodes must come on one line and without DTR. Four data lines need the quad enable bit where
  // the chip has one, and 0xeb needs a chip with dummy clocks listed for it.
  state_.ignored = !command || wires.lines != 1 || wires.dtr || (is_busy(wires.now) && !command->while_busy) ||
                   (needs_quad && !(die().configuration & kQuadEnable)) ||
                   (opcode == 0xeb && !shape_.quad_dummy_clocks) ||
                   (opcode == 0x7c && shape_.report != Report::kMacronix) ||
                   (opcode == 0xc2 && shape_.die_select != DieSelect::kCommand);
  if (!state_.ignored && !command->address_bytes) begin_data();
}

void SpiNand::begin_data() {
  state_.dummy_clocks = state_.opcode == 0xeb ? shape_.quad_dummy_clocks : find(state_.opcode)->dummy_clocks;
  // 0x02 and 0x32 begin with blank caches. 0x84 and 0x34 keep what is there, so a host can add
  // columns or change a page that 0x13 has loaded.
  if (state_.opcode == 0x02 || state_.opcode == 0x32)
    for (auto &cache : die().cache) std::ranges::fill(cache, std::byte(0xff));
}

std::byte SpiNand::data_byte(std::byte out) {
  uint32_t position = state_.position++;
  switch (state_.opcode) {
    case 0x9f: {
      // Only the second byte of Winbond's device number tells the size.
      const uint8_t size = shape_.maker == 0xef ? uint8_t(0x20 + std::countr_zero(shape_.blocks / 512)) : 0x7f;
      // The host gets a filler byte before the maker and the device. Where the size is told, 1024
      // blocks give 0x20 + 1 = 0x21. The last byte repeats for as long as the host reads.
      const uint8_t id[] = {0xff, shape_.maker, shape_.device, size, 0x7f};
      return std::byte(id[std::min<size_t>(position, 4)]);
    }
    case 0x7c: return std::byte(die().flips);
    case 0x1f:
    case 0xc2: state_.value = uint8_t(out); break;
    case 0x03:
    case 0x0b:
    case 0x3b:
    case 0x6b:
    case 0xbb:
    // cached_byte() moves the position itself, as it may have to start again at 0.
    case 0xeb: state_.position--; return cached_byte();
    case 0x02:
    case 0x32:
    case 0x84:
    case 0x34: {
      auto &cache = die().cache[shape_.planes > 1 && (state_.address & kPlaneSelect)];
      // The mask leaves 12 column bits for a page of 2048 bytes and 13 for one of 4096, enough to
      // reach the spare area. Bytes past its end are dropped.
      uint32_t column = (state_.address & (kPlaneSelect * (shape_.page / 2048) - 1)) + position;
      if (column < cache.size()) cache[column] = out;
      break;
    }
  }
  return std::byte(0xff);
}

std::byte SpiNand::cached_byte() {
  bool bit0 = die().configuration & kQuadEnable, bit3 = die().configuration & kBuffered;
  bool continuous = shape_.continuous == Continuous::kUnlessBit3 ? !bit3
                    : shape_.continuous == Continuous::kWithBit0 ? bit0
                                                                 : false;
  auto &cache = die().cache[shape_.planes > 1 && (state_.address & kPlaneSelect)];
  // Continuous reading ignores the column address and leaves out the spare area. The next row is
  // loaded when the host asks for a byte beyond the main area, so a read that ends there loads
  // nothing more.
  if (continuous) {
    if (state_.position == shape_.page) {
      state_.position = 0;
      load_page(die().loaded_row + 1);
    }
    return cache[state_.position++];
  }
  uint32_t column = (state_.address & (kPlaneSelect * (shape_.page / 2048) - 1)) + state_.position++;
  return column < cache.size() ? cache[column] : std::byte(0xff);
}

uint8_t SpiNand::read_feature(uint8_t number, Nanoseconds now) {
  switch (number) {
    case kProtection: return die().protection;
    case kConfiguration: return die().configuration;
    case kStatus:
      return die().status | (told_busy(is_busy(now)) ? kBusy : 0) | (die().write_enabled ? kWriteEnabled : 0);
    case kStatus2: return die().status2;
    case kMostFlips: return die().most_flips;
    case kDie: return uint8_t(state_.die << 6);
    default: return 0;
  }
}

void SpiNand::write_feature(uint8_t number, uint8_t value) {
  switch (number) {
    case kProtection: die().protection = value; break;
    case kConfiguration: die().configuration = value; break;
    case kDie:
      // Bit 6 holds the die, as in read_feature(): 0x40 selects die 1.
      if (shape_.die_select == DieSelect::kRegister) state_.die = value >> 6 & 1;
      break;
  }
}

void SpiNand::reset(Nanoseconds now) {
  for (unsigned i = 0; i < shape_.dies; i++) {
    Die &die = state_.dies[i];
    // Looks at the old busy_until before replacing it, because a reset takes longer when it
    // interrupts something. Caches, protection and configuration are left alone.
    die.busy_until = now + (now < die.busy_until ? kLongResetTime : kResetTime);
    die.status = die.status2 = 0;
    die.write_enabled = false;
  }
  if (shape_.die_select == DieSelect::kRegister) state_.die = 0;
}

// Executes the command, when the chip is deselected.
void SpiNand::finish_command(Nanoseconds now) {
  const Command &command = *find(state_.opcode);
  // After the opcode and two of the three address bytes of 0x13, state_.bytes is 3, and nothing is
  // loaded.
  if (state_.bytes <= command.address_bytes) return;  // incomplete
  uint32_t row = state_.address % (shape_.blocks * shape_.pages_per_block);
  switch (state_.opcode) {
    case 0xff: reset(now); break;
    case 0x06: die().write_enabled = true; break;
    case 0x04: die().write_enabled = false; break;
    case 0x1f:
      if (state_.position) write_feature(uint8_t(state_.address), state_.value);
      break;
    case 0xc2: state_.die = state_.value & 1; break;
    case 0x13: be_busy(now, kLoadTime, load_page(row)); break;
    case 0x10: program_page(row, now); break;
    case 0xd8: erase_block(row, now); break;
  }
}

// --- Pages ---

FlashFaults SpiNand::load_page(uint32_t row) {
  const FlashFaults faults = state_.planned_faults.during(kReads, state_.faults);
  // cached_byte() can ask for the row after the last one, which wraps around to row 0.
  row %= shape_.blocks * shape_.pages_per_block;
  std::vector<std::byte> page(shape_.pitch());
  state_.image.read(uint64_t(image_row(row)) * shape_.pitch(), page);
  correct(row, page, faults.unreadable);
  // In a chip with two planes, odd blocks go to the second cache: with 64 pages in a block, row 64
  // does.
  die().cache[shape_.planes > 1 && row / shape_.pages_per_block % 2] = std::move(page);
  die().loaded_row = row;
  return faults;
}

void SpiNand::correct(uint32_t row, std::vector<std::byte> &page, bool unreadable) {
  // The map holds numbers of flips, not changes in the image. They are put into the page here if
  // the correction is off or fails, so a corrected page comes out as the image has it.
  auto found = state_.flipped.find(image_row(row));
  unsigned flips = unreadable ? shape_.ecc_bits + 1 : found == state_.flipped.end() ? 0 : found->second;
  bool corrects = die().configuration & kCorrects;
  // Parity that doesn't fit the data is as bad as too many flips. A page programmed while the
  // correction was off can end up here.
  bool lost = corrects && (flips > shape_.ecc_bits || !parity_fits(page));
  // The flips gather in the first 512 bytes, 37 bytes apart: the third inverts bit 2 of byte 74.
  if (!corrects || lost)
    for (unsigned i = 0; i < flips; i++) page[i * 37 % kStep] ^= std::byte(1 << i % 8);
  report_flips(corrects ? flips : 0, lost);
}

void SpiNand::report_flips(unsigned flips, bool lost) {
  constexpr uint8_t kCorrected = 1 << 4, kLost = 2 << 4;
  uint8_t code = lost ? kLost : flips ? kCorrected : 0;
  die().flips = lost ? 0xf : uint8_t(flips);
  die().most_flips = uint8_t(std::min(flips, 15u) << 4);
  die().status2 = 0;
  if (flips && !lost) {
    switch (shape_.report) {
      // Here 8 flips have a code of their own, and fewer are told in the second status: 6 give (6
      // - 4) << 4 = 0x20, while 1 to 4 all give 0.
      case Report::kGigaDeviceQ4:
        if (flips == 8) code = 3 << 4;
        else die().status2 = uint8_t((std::max(flips, 4u) - 4) << 4);
        break;
      case Report::kGigaDeviceQ5: die().status2 = uint8_t((flips - 1) << 4); break;
      // 1 to 3 flips give 0x10, 4 to 6 give 0x30, and more give 0x50.
      case Report::kMicron: code = flips <= 3 ? 1 << 4 : flips <= 6 ? 3 << 4 : 5 << 4; break;
      case Report::kWinbond: code = flips <= 4 ? 1 << 4 : 3 << 4; break;
      default: break;
    }
  }
  // Replaces just the ECC bits; the failure bits of an earlier program or erase stay.
  die().status = uint8_t((die().status & ~kEccStatus) | code);
}

void SpiNand::add_parity(std::vector<std::byte> &page) const {
  // With a page of 2048, an offset of 64 and a stride of 16, the parity of the four steps starts
  // at 2112, 2128, 2144 and 2160, over whatever the host put there. With a size of 0 nothing is
  // added, so parity_fits() is true.
  for (uint32_t step = 0; shape_.parity_size && step < shape_.page / kStep; step++)
    make_parity(
        std::span(page).subspan(step * kStep, kStep),
        std::span(page).subspan(shape_.page + shape_.parity_offset + step * shape_.parity_stride, shape_.parity_size));
}

bool SpiNand::parity_fits(const std::vector<std::byte> &page) const {
  std::vector<std::byte> expected = page;
  add_parity(expected);
  return expected == page;
}

// Whether the chip may be programmed or erased now: this needs a write-enable command before, and no protection. If the
// chip is protected, sets the status bit `failure`.
bool SpiNand::may_change(uint8_t failure) {
  // The old failure bits go even if the command is then refused. One write-enable command pays for
  // one attempt, also when protection stops it. Without it, the command is dropped and no failure
  // bit is set.
  die().status &= uint8_t(~(kEraseFailed | kProgramFailed));
  if (!std::exchange(die().write_enabled, false)) return false;
  if (!(die().protection & kProtected)) return true;
  die().status |= failure;
  return false;
}

void SpiNand::program_page(uint32_t row, Nanoseconds now) {
  if (!may_change(kProgramFailed)) return;
  const FlashFaults faults = state_.planned_faults.during(kWrites, state_.faults);
  // The chip is busy for the full time even if the page is then refused.
  be_busy(now, kProgramTime, faults);
  uint32_t block = image_row(row) / shape_.pages_per_block, page = row % shape_.pages_per_block;
  // A copy, so that the parity and the old cells don't get into the cache.
  std::vector<std::byte> fresh = die().cache[shape_.planes > 1 && block % 2], old(shape_.pitch());
  bool has_data = !is_blank(std::span(fresh).first(shape_.page));
  bool too_late = has_data && page + 1 < next_page(block);  // marks in the spare area can be programmed out of order
  if (state_.worn.contains(block) && has_data) too_late = true;
  if (too_late) {
    die().status |= kProgramFailed;
    return;
  }
  // With the correction off, the spare area is programmed as the host sent it.
  if (die().configuration & kCorrects) add_parity(fresh);
  uint64_t offset = uint64_t(image_row(row)) * shape_.pitch();
  state_.image.read(offset, old);
  for (size_t i = 0; i < fresh.size(); i++) fresh[i] &= old[i];
  if (faults.program_fails) {  // the page holds a mixture of old and new data
    die().status |= kProgramFailed;
    // The second half keeps its old contents: 1088 of 2176 bytes for a page of 2048 with 128 spare
    // bytes.
    std::copy(old.begin() + old.size() / 2, old.end(), fresh.begin() + fresh.size() / 2);
  }
  // The power may be cut in the middle of a page.
  state_.image.program(offset, fresh, shape_.pitch() / 4);
  // A failed program moves the limit too, since its first half has reached the cells.
  if (has_data) next_page(block) = std::max(next_page(block), page + 1);
}

void SpiNand::erase_block(uint32_t row, Nanoseconds now) {
  if (!may_change(kEraseFailed)) return;
  const FlashFaults faults = state_.planned_faults.during(kErases, state_.faults);
  be_busy(now, kEraseTime, faults);
  uint32_t block = image_row(row) / shape_.pages_per_block;
  if (faults.erase_fails || state_.worn.contains(block)) {
    die().status |= kEraseFailed;
    return;
  }
  state_.image.fill(page_offset(block, 0), uint64_t(shape_.pitch()) * shape_.pages_per_block, std::byte(0xff),
                    shape_.pitch() * 8);
  state_.next_page[block] = 0;
  // Erasing also removes the flips, up to but without the first row of the next block. `this->` is
  // needed because the parameter hides the method row().
  state_.flipped.erase(state_.flipped.lower_bound(this->row(block, 0)),
                       state_.flipped.lower_bound(this->row(block + 1, 0)));
}

uint32_t &SpiNand::next_page(uint32_t block) {
  // The image is searched at the first use of a block, so data already in it counts as programmed;
  // afterwards callers move the number through the reference.
  auto [found, is_new] = state_.next_page.try_emplace(block, 0);
  if (is_new)
    found->second =
        first_free_page(state_.image, page_offset(block, 0), shape_.pages_per_block, shape_.page, shape_.pitch());
  return found->second;
}

}  // namespace tarn::simboard
