// See spi_nor.h.
#include "simboard/media/flash/spi_nor.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "simboard/media/flash/nand_pages.h"

namespace tarn::simboard {

// A part of the data with which a chip describes itself (SFDP).
struct SpiNorDescription {
  // Byte address of the first word as the host sees it. described() takes its shift from the
  // address itself, so this must be a multiple of 4.
  uint32_t place;
  std::span<const uint32_t> words;
};

// What distinguishes one chip from another. SpiNor keeps a pointer to an entry of kKinds; begin()
// uses the flags to refuse commands the chip lacks, and program(), erase() and write_status() use
// the rest.
struct SpiNorKind {
  std::string_view name;
  uint64_t size;
  std::array<uint8_t, 6> id;
  uint8_t protect_mask, bottom_bit = 0;  // bits of the first status register
  // The length protected at level 1, which each further level doubles: with 256 KiB, level 3
  // protects 1 MiB.
  uint64_t smallest_protected;
  std::span<const SpiNorDescription> descriptions{};  // by SFDP
  bool can_be_octal = false;
  // Two entries of kKinds are initialized by position up to this field, so a field inserted or
  // moved above it would shift their values. The other entries need the order of declaration too,
  // because they use designated initializers.
  Nanoseconds chip_erase;
  uint64_t sector = 64 << 10;                     // size of the sectors that command 0xd8 erases
  uint64_t small_at_start = 0, small_at_end = 0;  // bytes in sectors of 4 KiB, which only their own command erases
  // Reads over four lines don't depend on this, just on has_four_lines().
  bool has_quad_commands = true;                  // to program pages: 0x32 and 0x34
  bool has_long_commands = true;                  // with four bytes of address in every mode
  // Applied by the constructor that takes a kind. A chip made from an image or a file doesn't get
  // it.
  uint8_t status_when_new = 0;
  // A register extends addresses of three bytes. Leaving the mode with addresses of four bytes sets its lowest bit.
  bool has_extended_address = false;
  // Writing one byte with 0x01 then also clears the bit that enables four lines, so a host must
  // send both bytes to keep it.
  bool clears_second_status = false;  // when only the first status register is written
  bool has_ecc = false;
  bool has_mode_byte = false;  // in command 0x0c
};

// One row of the command table. begin() turns it into the phases that follow the opcode: address,
// dummy clocks, data. In octal mode begin_octal() replaces the address length and the dummy
// clocks.
struct SpiNorCommand {
  uint8_t opcode;
  enum class Action : uint8_t {
    kReadData,
    kReadStatus,
    kReadId,
    kReadDescription,
    kReadExtendedAddress,
    kWriteExtendedAddress,
    kProgram,
    kWriteStatus,
    kClearError,
    kWriteConfiguration,
    kErase,
    kEraseChip,
    kWriteEnable,
    kVolatileWriteEnable,
    kWriteDisable,
    kLongAddresses,
    kShortAddresses,
    kSleep,
    kWake,
    kEnableReset,
    kReset,
  } action;
  // kCurrent: 3 or 4 bytes, as the chip is set at present.
  enum Address : uint8_t { kNone = 0, kThree = 3, kFour = 4, kCurrent = 0xff } address = kNone;
  // Dummy clocks are counted in clocks, not bytes, and the host has to give exactly this number.
  // For 0xeb, 6 clocks are three bytes on four lines.
  uint8_t address_lines = 1, dummy_clocks = 0, data_lines = 1;
  uint32_t detail = 0;  // number of a status register, or bytes to erase
};

namespace {

using Command = SpiNorCommand;
using Action = Command::Action;

// Puts the first byte into the lowest bits, the order in which described() hands them out:
// word('S', 'F', 'D', 'P') is 0x50444653 and is read as S, F, D, P.
constexpr uint32_t word(uint8_t a, uint8_t b, uint8_t c, uint8_t d) { return a | b << 8 | c << 16 | uint32_t(d) << 24; }

// The header lists the tables: number, version, length in words, offset.
constexpr uint32_t kQuadHeader[] = {word('S', 'F', 'D', 'P'), word(6, 1, 0, 0xff), word(0, 6, 1, 16),
                                    word(0x80, 0, 0, 0xff)};
// The header announces 16 words at 0x80, so the length of this array and its place in kQuad must
// change together with the header.
constexpr uint32_t kQuadParameters[] = {
    0xfff320e5, 0x0fffffff, 0x6b08eb44, 0xbb423b08, 0xffffffee, 0xff00ffff, 0xff00ffff, 0x520f200c,
    0x0000d810, 0x00a60236, 0xc914ea82, 0x337663e9, 0x757a757a, 0x5cd5a2f7, 0xff4df719, 0x80f830e9,
};
constexpr SpiNorDescription kQuad[] = {{0, kQuadHeader}, {0x80, kQuadParameters}};

// Octal chips have two more tables: how they use eight lines, and how to switch that on.
constexpr uint32_t kOctalHeader[] = {
    word('S', 'F', 'D', 'P'), word(8, 1, 2, 0xff),    word(0, 7, 1, 20),    word(0x40, 0, 0, 0xff),
    word(0x05, 0, 1, 5),      word(0x90, 0, 0, 0xff), word(0x87, 0, 1, 28), word(0xc0, 0, 0, 0xff),
};
// These 20 words fill 0x40 to 0x8f, directly before the next table at 0x90. A longer table would
// overlap it, and described() would answer from whichever comes first in kOctal.
constexpr uint32_t kOctalParameters[] = {
    0xff8220e5, 0x1fffffff, 0,          0,          0xffffffee, 0xff00ffff, 0xff00ffff, 0xd810200c, 0, 0x00a60236,
    0xc914ea82, 0x337663e9, 0x757a757a, 0x5cd5a2f7, 0xff0df719, 0x80f830e9, 0,          0xa0000000, 0, 0,
};
constexpr uint32_t kOctalProfile[] = {0x2000ee00, 0, 0, 20 << 7, 0};
// The length has to stay at the 28 words that the header announces, although just one word isn't
// zero.
constexpr std::array<uint32_t, 28> kOctalSwitches = [] {
  std::array<uint32_t, 28> words{};
  words[21] = 1u << 31;
  return words;
}();
constexpr SpiNorDescription kOctal[] = {
    {0, kOctalHeader}, {0x40, kOctalParameters}, {0x90, kOctalProfile}, {0xc0, kOctalSwitches}};

// The description of chips with large sectors. It gives a page size of 512 bytes, which must first be enabled in the
// chip's configuration. Reads that use several lines for the data also use them for the address.
constexpr uint32_t kLargeSectorsParameters[] = {
    0xffb220e5, 0x1fffffff, 0xff00eb44, 0xbb42ff00, 0xffffffee, 0xff00ffff, 0xff00ffff, 0xff00200c,
    0xff00d812, 0x00a60236, 0xc914ea92, 0x337663e9, 0x757a757a, 0x5cd5a2f7, 0xff5df719, 0x80f830e9,
};
// Shares the header of kQuad, so these parameters must also be 16 words at 0x80.
constexpr SpiNorDescription kLargeSectors[] = {{0, kQuadHeader}, {0x80, kLargeSectorsParameters}};

// If several kinds have the size of an image, the first one is used.
constexpr SpiNorKind kKinds[] = {
    {"W25Q128JV", 16 << 20, {0xef, 0x70, 0x18, 0xef, 0x70, 0x18}, 0x1c, 0x20, 256 << 10, {}, false, 40 * kSecond},
    {.name = "W25Q256FV",
     .size = 32 << 20,
     .id = {0xef, 0x40, 0x19, 0xef, 0x40, 0x19},
     .protect_mask = 0x3c,
     .bottom_bit = 0x40,
     .smallest_protected = 64 << 10,
     .descriptions = kQuad,
     .chip_erase = 80 * kSecond,
     .has_extended_address = true},
    {"MX25LM51245G", 64 << 20, {0xc2, 0x85, 0x3a, 0xc2, 0x85, 0x3a}, 0x3c, 0x00, 64 << 10, kOctal, true, 150 * kSecond},
    {.name = "W25Q128BV",
     .size = 16 << 20,
     .id = {0xef, 0x40, 0x18, 0xef, 0x40, 0x18},
     .protect_mask = 0x1c,
     .bottom_bit = 0x20,
     .smallest_protected = 256 << 10,
     .chip_erase = 40 * kSecond,
     .clears_second_status = true},
    {.name = "W25Q256JV-M",
     .size = 32 << 20,
     .id = {0xef, 0x70, 0x19, 0xef, 0x70, 0x19},
     .protect_mask = 0x3c,
     .bottom_bit = 0x40,
     .smallest_protected = 64 << 10,
     .descriptions = kQuad,
     .chip_erase = 80 * kSecond,
     .has_extended_address = true},
    {.name = "MX25L12805D",
     .size = 16 << 20,
     .id = {0xc2, 0x20, 0x18, 0xc2, 0x20, 0x18},
     .protect_mask = 0x3c,
     .smallest_protected = 64 << 10,
     .chip_erase = 80 * kSecond,
     .has_quad_commands = false,
     .status_when_new = 0x3c},
    // Protects nothing when new, but is configured for protection from the bottom and in small steps.
    {.name = "S25FL128L",
     .size = 16 << 20,
     .id = {0x01, 0x60, 0x18, 0x01, 0x60, 0x18},
     .protect_mask = 0x1c,
     .bottom_bit = 0x20,
     .smallest_protected = 256 << 10,
     .chip_erase = 70 * kSecond,
     .status_when_new = 0x60},
    {.name = "MX25L25635E",
     .size = 32 << 20,
     .id = {0xc2, 0x20, 0x19, 0xc2, 0x20, 0x19},
     .protect_mask = 0x3c,
     .smallest_protected = 64 << 10,
     .chip_erase = 160 * kSecond,
     .has_quad_commands = false,
     .has_long_commands = false},
    {.name = "S25FS512S",
     .size = 64 << 20,
     .id = {0x01, 0x02, 0x20, 0x4d, 0x00, 0x81},
     .protect_mask = 0x1c,
     .smallest_protected = 1 << 20,
     .descriptions = kLargeSectors,
     .chip_erase = 220 * kSecond,
     .sector = 256 << 10,
     .small_at_start = 32 << 10,
     .has_quad_commands = false},
    // Configured to have small sectors at both ends.
    {.name = "S25HL512T",
     .size = 64 << 20,
     .id = {0x34, 0x2a, 0x1a, 0x0f, 0x03, 0x90},
     .protect_mask = 0x1c,
     .smallest_protected = 1 << 20,
     .descriptions = kLargeSectors,
     .chip_erase = 200 * kSecond,
     .sector = 256 << 10,
     .small_at_start = 64 << 10,
     .small_at_end = 64 << 10,
     .has_quad_commands = false,
     .has_ecc = true,
     .has_mode_byte = true},
};

// The columns are opcode, action, address bytes, lines for the address, dummy clocks, lines for
// the data, and detail. The table is the union for all kinds; begin() rejects what a particular
// chip or its present mode doesn't allow. A new opcode must not repeat an existing one, because
// the search stops at the first match.
constexpr Command kCommands[] = {
    {0x06, Action::kWriteEnable},
    {0x50, Action::kVolatileWriteEnable},
    {0x04, Action::kWriteDisable},
    {0x05, Action::kReadStatus, Command::kNone, 1, 0, 1, 1},
    {0x35, Action::kReadStatus, Command::kNone, 1, 0, 1, 2},
    {0x15, Action::kReadStatus, Command::kNone, 1, 0, 1, 3},
    {0x01, Action::kWriteStatus, Command::kNone, 1, 0, 1, 1},
    {0x31, Action::kWriteStatus, Command::kNone, 1, 0, 1, 2},
    {0x11, Action::kWriteStatus, Command::kNone, 1, 0, 1, 3},
    {0x30, Action::kClearError},
    {0x72, Action::kWriteConfiguration, Command::kFour},
    {0x9f, Action::kReadId},
    {0x5a, Action::kReadDescription, Command::kThree, 1, 8, 1},
    {0x03, Action::kReadData, Command::kCurrent, 1, 0, 1},
    {0x0b, Action::kReadData, Command::kCurrent, 1, 8, 1},
    {0x3b, Action::kReadData, Command::kCurrent, 1, 8, 2},
    {0xbb, Action::kReadData, Command::kCurrent, 2, 4, 2},
    {0x6b, Action::kReadData, Command::kCurrent, 1, 8, 4},
    {0xeb, Action::kReadData, Command::kCurrent, 4, 6, 4},
    {0x13, Action::kReadData, Command::kFour, 1, 0, 1},
    {0x0c, Action::kReadData, Command::kFour, 1, 8, 1},
    {0x3c, Action::kReadData, Command::kFour, 1, 8, 2},
    {0xbc, Action::kReadData, Command::kFour, 2, 4, 2},
    {0x6c, Action::kReadData, Command::kFour, 1, 8, 4},
    {0xec, Action::kReadData, Command::kFour, 4, 6, 4},
    {0xee, Action::kReadData, Command::kFour, 8, 20, 8},
    {0x02, Action::kProgram, Command::kCurrent, 1, 0, 1},
    {0x32, Action::kProgram, Command::kCurrent, 1, 0, 4},
    {0x12, Action::kProgram, Command::kFour, 1, 0, 1},
    {0x34, Action::kProgram, Command::kFour, 1, 0, 4},
    {0x20, Action::kErase, Command::kCurrent, 1, 0, 1, 4 << 10},
    {0x52, Action::kErase, Command::kCurrent, 1, 0, 1, 32 << 10},
    {0xd8, Action::kErase, Command::kCurrent, 1, 0, 1, 64 << 10},
    {0x21, Action::kErase, Command::kFour, 1, 0, 1, 4 << 10},
    {0xdc, Action::kErase, Command::kFour, 1, 0, 1, 64 << 10},
    {0xc7, Action::kEraseChip},
    {0x60, Action::kEraseChip},
    {0xb7, Action::kLongAddresses},
    {0xe9, Action::kShortAddresses},
    {0xc8, Action::kReadExtendedAddress},
    {0xc5, Action::kWriteExtendedAddress},
    {0xb9, Action::kSleep},
    {0xab, Action::kWake},
    {0x66, Action::kEnableReset},
    {0x99, Action::kReset},
};

// write_status() drops the lowest two bits, and answer() adds them from the current state. Bit
// 0x40 has two roles: answer() sets it for a program error, but on some kinds it is a stored bit
// that selects protection from the bottom or enables four lines.
constexpr uint8_t kBusy = 1, kWriteEnabled = 2, kProgramError = 0x40, kLocked = 0x80;  // status register 1
constexpr uint8_t kQuadEnable = 2;                                                     // status register 2
// Can't be written through the status register, as its mask 0x64 leaves it out. It mirrors
// long_addresses, which commands 0xb7 and 0xe9 change.
constexpr uint8_t kLongAddresses = 1;                                                  // status register 3

// The bits that can be written.
constexpr std::array<uint8_t, 3> kWritableStatus = {0xfc, 0x7b, 0x64};

// The highest clock frequencies. For reads without dummy clocks, the memory array is the limit.
constexpr uint32_t kPlainReadLimit = 50'000'000, kLimit = 133'000'000, kOctalLimit = 200'000'000;

constexpr Nanoseconds kPageProgram = 400 * kMicrosecond, kStatusWrite = 10 * kMillisecond,
                      kSectorErase = 45 * kMillisecond, kHalfBlockErase = 120 * kMillisecond,
                      kBlockErase = 150 * kMillisecond;

// The size alone decides: 16 MiB gives W25Q128JV, 32 MiB W25Q256FV and 64 MiB MX25LM51245G. Other
// kinds of these sizes can be had only by name, and reordering kKinds changes the chip that
// existing images get.
const SpiNorKind *kind_of(uint64_t size) {
  auto kind = std::ranges::find(kKinds, size, &SpiNorKind::size);
  if (kind == std::end(kKinds)) throw std::runtime_error("the image of a SPI NOR flash must have 16, 32 or 64 MiB");
  return kind;
}

// A missing file is first created as a blank chip of the first kind, 16 MiB of 0xff. After that
// both cases are alike: the file is opened so that changes are written to it, and its size
// determines the kind.
Image image_of(const std::filesystem::path &file) {
  if (!std::filesystem::exists(file)) Image(kKinds[0].size, std::byte(0xff)).save_as(file);
  return Image(file, Image::Changes::kWrittenToFile);
}

unsigned clocks_of_byte(const SpiWires &wires) { return 8 / wires.lines / (wires.dtr ? 2 : 1); }

}  // namespace

// The result refers to the static table, so the constructor may keep its address.
const SpiNorKind &spi_nor_kind(std::string_view name) {
  auto kind = std::ranges::find(kKinds, name, &SpiNorKind::name);
  if (kind == std::end(kKinds)) throw std::runtime_error("there is no SPI NOR flash " + std::string(name));
  return *kind;
}

// The size is read in the initializer, before the body moves the image away. An image of another
// size throws there.
SpiNor::SpiNor(Image image) : kind_(kind_of(image.size())) { state_.image = std::move(image); }

SpiNor::SpiNor(const SpiNorKind &kind) : kind_(&kind) {
  state_.image = Image(kind_->size, std::byte(0xff));
  state_.status[0] = kind_->status_when_new;
}

SpiNor::SpiNor(const std::filesystem::path &file) : SpiNor(image_of(file)) {}

// Everything happens when the power goes off; switching it on finds the chip already reset and
// deselected. The image and the status registers stay as they are.
void SpiNor::set_powered(bool on) {
  if (on) return;
  reset();
  state_.phase = Phase::kDeselected;
}

// Resets all volatile settings, but keeps the status registers.
void SpiNor::reset() {
  state_.write_enabled = state_.volatile_write_enabled = false;
  state_.long_addresses = state_.sleeping = state_.reset_enabled = state_.octal = false;
  state_.extended_address = state_.latency = 0;
  state_.program_error = false;
  // Also ends a busy time without limit, such as the one after a program error. The reset command
  // can't do that, since begin() ignores it while the chip is busy, but losing power can.
  state_.busy_until = 0;
}

// For W25Q128JV, a first status register of 0x0c means level 3, so 256 KiB << 2 = 1 MiB at the end
// of the chip is protected; 0x2c moves it to the start. Level 0 must return early because the
// shift by level - 1 would be invalid. High levels can exceed the chip, hence the minimum.
SpiNor::Range SpiNor::protected_range() const {
  unsigned level = (state_.status[0] & kind_->protect_mask) >> 2;
  if (!level) return {0, 0};
  uint64_t length = std::min(kind_->size, kind_->smallest_protected << (level - 1));
  return {state_.status[0] & kind_->bottom_bit ? 0 : kind_->size - length, length};
}

// Starts afresh whatever the last command left behind. Without clearing the opcode, the first half
// of an interrupted octal opcode would be paired with the next byte.
void SpiNor::select(const SpiWires &) {
  state_.phase = Phase::kCommand;
  state_.opcode.reset();
}

void SpiNor::deselect(const SpiWires &wires) {
  // A command that ends before its last address byte is ignored.
  bool complete = state_.phase == Phase::kData;
  state_.phase = Phase::kDeselected;
  // Commands take effect here and not when their last byte arrives. One without address and dummy
  // clocks, such as 0x06, is in the data phase right after its opcode and so counts as complete.
  if (complete) execute(wires);
}

// Bytes go one at a time through exchange() until a read reaches its data; the rest is then read
// in one piece. If both spans are given, they must have the same length, because both are indexed
// up to the longer one.
void SpiNor::transfer(const SpiWires &wires, std::span<const std::byte> out, std::span<std::byte> in) {
  size_t count = std::max(out.size(), in.size());
  for (size_t i = 0; i < count; i++) {
    if (state_.phase == Phase::kData && state_.command->action == Action::kReadData && out.empty())
      return read_data(wires, in.subspan(i));
    exchange(wires, out.empty() ? std::byte(0xff) : out[i], in.empty() ? nullptr : &in[i]);
  }
}

// Dummy clocks may arrive in several pieces, but not exceed what is left. Clocks in any other
// phase make the chip ignore the rest, so that 8 stray clocks after the data of 0x02 prevent the
// programming. Zero clocks change nothing.
void SpiNor::wait(const SpiWires &, unsigned clocks) {
  if (state_.phase == Phase::kDummy && clocks <= state_.clocks_left) {
    state_.clocks_left -= clocks;
    if (!state_.clocks_left) enter_phase(Phase::kData);
  } else if (clocks) {
    state_.phase = Phase::kIgnoring;  // host and chip disagree about the phase
  }
}

// Handles one byte in both directions. The answer is preset to 0xff, which the host sees in every
// phase in which the chip has nothing to say.
void SpiNor::exchange(const SpiWires &wires, std::byte sent, std::byte *received) {
  if (received) *received = std::byte(0xff);
  switch (state_.phase) {
    case Phase::kCommand:
      if (agrees(wires, 1)) take_opcode(wires, uint8_t(sent));
      break;
    case Phase::kAddress:
      if (!agrees(wires, state_.command->address_lines)) break;
      state_.address = state_.address << 8 | uint8_t(sent);
      if (!--state_.address_bytes_left) enter_phase(Phase::kDummy);
      break;
    // A host may also send dummy clocks as ordinary bytes: the 8 clocks of 0x0b are one byte on
    // one line.
    case Phase::kDummy: wait(wires, clocks_of_byte(wires)); break;
    case Phase::kData: {
      if (!agrees(wires, state_.command->data_lines)) break;
      // The answer comes before take() and the increment because both use the number of bytes
      // transferred so far. Data is taken for reads too, where execute() disregards it.
      std::byte said = answer(wires);
      if (received && !state_.faults.silent) *received = said;
      take(sent);
      state_.bytes++;
      break;
    }
    case Phase::kDeselected:
    case Phase::kIgnoring: break;
  }
}

// Octal mode demands eight lines and both clock edges for every phase; otherwise the lines are
// those of the command, with one edge. A mismatch has a lasting effect: the chip ignores
// everything until it is selected again.
bool SpiNor::agrees(const SpiWires &wires, unsigned lines) {
  if (state_.octal) lines = 8;
  if (wires.lines == lines && wires.dtr == state_.octal && wires.frequency <= (state_.octal ? kOctalLimit : kLimit))
    return true;
  state_.phase = Phase::kIgnoring;
  return false;
}

// In octal mode, each opcode is followed by its complement.
void SpiNor::take_opcode(const SpiWires &wires, uint8_t byte) {
  if (!state_.octal) return begin(wires, byte);
  if (!state_.opcode) {
    state_.opcode = byte;
    return;
  }
  // Stays in force if the second byte doesn't fit; begin() sets the phase anew if the command is
  // accepted.
  state_.phase = Phase::kIgnoring;
  // 0x9f must be followed by 0x60. The cast is needed because ~ yields an int with all upper bits
  // set, which would equal no byte.
  if (byte == uint8_t(~*state_.opcode)) begin_octal(wires, *state_.opcode);
}

void SpiNor::begin_octal(const SpiWires &wires, uint8_t opcode) {
  constexpr unsigned kRegisterClocks = 4, kSlowestRead = 20;
  // Does all the checks and sets up the phases of plain mode, which are replaced below.
  begin(wires, opcode);
  if (state_.phase == Phase::kIgnoring) return;
  Action action = state_.command->action;
  bool reads_register = action == Action::kReadStatus || action == Action::kReadId;
  bool reads = action == Action::kReadData || action == Action::kReadDescription;
  // Addresses have four bytes here whatever the address mode, and reads of the status or the ID
  // get an address as well, whose value answer() doesn't use.
  state_.address_bytes_left = state_.command->address || reads_register ? 4 : 0;
  // The latency setting is 0 to 7, so reads have between 20 and 6 dummy clocks. A host that
  // changes the setting must change its own count to match, or wait() and the data phase disagree
  // with it.
  state_.clocks_left = reads ? kSlowestRead - 2 * state_.latency : reads_register ? kRegisterClocks : 0;
  // begin() may already have gone on to the data phase, for example for 0x05, so the phases start
  // over. Reads of data have an address in every row of kCommands, so begin() stopped before their
  // data phase and a planned fault isn't used up twice.
  enter_phase(Phase::kAddress);
}

// Whether four lines can be used. The bit that enables them depends on the manufacturer.
bool SpiNor::has_four_lines() const {
  // write_status() relies on this as well: once four lines are enabled, the write protect pin no
  // longer counts.
  constexpr uint8_t kMacronix = 0xc2, kInFirstStatus = 0x40;
  return kind_->id[0] == kMacronix ? state_.status[0] & kInFirstStatus : state_.status[1] & kQuadEnable;
}

void SpiNor::begin(const SpiWires &wires, uint8_t opcode) {
  auto command = std::ranges::find(kCommands, opcode, &Command::opcode);
  // Set first, so that each early return below leaves the command ignored until the next
  // selection.
  state_.phase = Phase::kIgnoring;
  if (command == std::end(kCommands)) return;
  // The status must stay readable for hosts that poll it, and the error must be clearable because
  // it keeps the chip busy forever.
  if (is_busy(wires) && command->action != Action::kReadStatus && command->action != Action::kClearError) return;
  if (state_.sleeping && command->action != Action::kWake) return;
  if (command->action == Action::kReadDescription && kind_->descriptions.empty()) return;
  if (command->action == Action::kWriteConfiguration && !kind_->can_be_octal) return;
  bool extends = command->action == Action::kReadExtendedAddress || command->action == Action::kWriteExtendedAddress;
  if (extends && !kind_->has_extended_address) return;
  if (command->data_lines == 8 && !state_.octal) return;
  bool quad = command->address_lines == 4 || command->data_lines == 4;
  if (quad && !has_four_lines()) return;
  if (quad && command->action == Action::kProgram && !kind_->has_quad_commands) return;
  if (command->address == Command::kFour && !kind_->has_long_commands) return;
  // Three address bytes reach 16 MiB, so chips up to that size have neither the commands with four
  // bytes nor the mode for them.
  bool large = kind_->size > 16 << 20;
  if (!large && (command->address == Command::kFour || command->action == Action::kLongAddresses)) return;
  state_.command = command;
  const bool extended = command->address == Command::kCurrent && !state_.long_addresses;
  // With 1 in the register, the address bytes 02 00 00 become 0x01020000. Reads of the description
  // have a fixed length of three bytes and aren't extended.
  state_.address = extended ? state_.extended_address : 0;  // shifted up by the address bytes that follow
  state_.address_bytes_left = extended ? 3 : command->address == Command::kCurrent ? 4 : unsigned(command->address);
  state_.clocks_left = command->dummy_clocks + (kind_->has_mode_byte && opcode == 0x0c ? 8 : 0);
  enter_phase(Phase::kAddress);
}

// Skips phases without content.
void SpiNor::enter_phase(Phase phase) {
  // The checks run in this order so that one call can skip both phases: 0x05 goes from its opcode
  // straight to the data, and 0x03 does so after its last address byte.
  if (phase == Phase::kAddress && !state_.address_bytes_left) phase = Phase::kDummy;
  if (phase == Phase::kDummy && !state_.clocks_left) phase = Phase::kData;
  state_.phase = phase;
  if (phase != Phase::kData) return;
  // The planned fault is looked up once, when the data begins, and its result holds for the whole
  // read however many transfers it is split into.
  if (state_.command->action == Action::kReadData)
    state_.gives_data = !state_.planned_faults.during(kReads, state_.faults).silent;
  // The buffer keeps old bytes, so the flags have to be cleared: program() changes only places
  // that were filled during this command.
  state_.bytes = 0;
  state_.page_filled.fill(false);
}

std::byte SpiNor::answer(const SpiWires &wires) {
  switch (state_.command->action) {
    case Action::kReadData: {
      std::byte byte;
      read_data(wires, std::span(&byte, 1));
      // read_data() has advanced the count, and exchange() will do so again.
      state_.bytes--;  // counted by the caller
      return byte;
    }
    // The six bytes repeat without end. Octal mode sends each one twice: bytes 0 and 1 are id[0],
    // byte 12 is id[0] again.
    case Action::kReadId: return std::byte(kind_->id[state_.bytes / (state_.octal ? 2 : 1) % kind_->id.size()]);
    case Action::kReadDescription: return described(uint32_t(state_.address + state_.bytes));
    case Action::kReadExtendedAddress: return std::byte(state_.extended_address);
    case Action::kReadStatus: {
      uint8_t value = state_.status[state_.command->detail - 1];
      // Starting to program, erase or write the status clears write_enabled at once, so while the
      // chip is busy the bit is reported from the busy state instead.
      if (state_.command->detail == 1)
        value |= uint8_t((told_busy(is_busy(wires)) ? kBusy | kWriteEnabled : 0) |
                         (state_.write_enabled ? kWriteEnabled : 0) | (state_.program_error ? kProgramError : 0));
      if (state_.command->detail == 3 && state_.long_addresses) value |= kLongAddresses;
      return std::byte(value);
    }
    default: return std::byte(0xff);
  }
}

void SpiNor::read_data(const SpiWires &wires, std::span<std::byte> bytes) {
  // Checked again because transfer() comes here directly, without passing through exchange() for
  // the remaining bytes.
  if (!agrees(wires, state_.command->data_lines) || !state_.gives_data) {
    std::ranges::fill(bytes, std::byte(0xff));
    return;
  }
  // From address 0, the bytes come from 1, 0, 3, 2. take() applies the same swap when programming,
  // so data that is written and read back in this mode keeps its order.
  if (state_.octal) {
    // Each clock transfers two bytes, the one with the odd address first.
    for (std::byte &byte : bytes)
      state_.image.read(((state_.address + state_.bytes++) ^ 1) % kind_->size, std::span(&byte, 1));
    return;
  }
  // Reading goes on at address 0 after the end of the chip. In a chip of 16 MiB, 5 bytes from
  // 0xfffffe are read as 2 at the end and 3 from the start.
  for (std::span rest = bytes; !rest.empty();) {
    uint64_t offset = (state_.address + state_.bytes) % kind_->size;
    std::span part = rest.first(std::min<uint64_t>(rest.size(), kind_->size - offset));
    state_.image.read(offset, part);
    state_.bytes += part.size();
    rest = rest.subspan(part.size());
  }
  // agrees() has already refused more than 133 MHz, so this concerns plain reads above 50 MHz.
  // Their data appears one bit late: 0xa5 arrives as 0xd2.
  uint32_t limit = state_.command->dummy_clocks ? kLimit : kPlainReadLimit;
  if (wires.frequency > limit)
    for (std::byte &byte : bytes) byte = byte >> 1 | std::byte(0x80);
}

// Address 0x81 of kQuad lies in the word 0xfff320e5 at 0x80; shifted by 8 bits it gives 0x20. Gaps
// between the tables read as 0xff.
std::byte SpiNor::described(uint32_t address) const {
  for (auto &[place, words] : kind_->descriptions)
    if (address >= place && address - place < words.size_bytes())
      return std::byte(uint8_t(words[(address - place) / 4] >> address % 4 * 8));
  return std::byte(0xff);
}

void SpiNor::take(std::byte byte) {
  size_t place = size_t(state_.bytes);
  // Programming wraps within the page: after its last byte comes its first, and of more than a
  // page of data the later bytes replace the earlier ones.
  if (state_.command->action == Action::kProgram)
    place = ((state_.address + place) ^ (state_.octal ? 1 : 0)) % SpiNorState::kPage;
  // Bytes beyond the buffer are dropped but still counted by the caller, so that execute() and
  // write_status() notice data that is too long.
  if (place >= SpiNorState::kPage) return;
  state_.page[place] = byte;
  state_.page_filled[place] = true;
}

// Called when the chip is deselected: executes the commands that change something.
void SpiNor::execute(const SpiWires &wires) {
  // Any completed command uses this up, so 0x99 has an effect only if 0x66 was the completed
  // command before it.
  bool reset_was_enabled = std::exchange(state_.reset_enabled, false);
  switch (state_.command->action) {
    case Action::kReadData:
    case Action::kReadStatus:
    case Action::kReadId:
    case Action::kReadDescription:
    case Action::kReadExtendedAddress: return;
    case Action::kWriteExtendedAddress:
      // Without data, write_enabled is left set, because the exchange isn't reached.
      if (state_.bytes && std::exchange(state_.write_enabled, false))
        state_.extended_address = uint8_t(state_.page[0]) & 1;
      return;
    case Action::kProgram:
      if (state_.bytes) program(wires);
      return;
    case Action::kWriteStatus:
      if (state_.bytes) write_status(wires);
      return;
    case Action::kWriteConfiguration:
      if (state_.bytes) write_configuration();
      return;
    default: break;
  }
  // So 0x06 followed by another byte doesn't enable writing, and an erase with a byte after its
  // address does nothing.
  if (state_.bytes) return;  // more was sent than belongs to the command
  switch (state_.command->action) {
    case Action::kErase: {
      uint32_t length = state_.command->detail;
      // The 64 KiB in the table stand for the sector of the chip: 0xd8 erases 256 KiB in kinds
      // with large sectors.
      if (length == 64 << 10) return erase(wires, kind_->sector, kBlockErase);
      return erase(wires, length, length > 4 << 10 ? kHalfBlockErase : kSectorErase);
    }
    case Action::kEraseChip: return erase(wires, kind_->size, kind_->chip_erase);
    case Action::kWriteEnable: state_.write_enabled = true; return;
    case Action::kClearError:
      // Ends the busy state just when there was an error; a normal operation in progress isn't cut
      // short.
      if (std::exchange(state_.program_error, false)) state_.busy_until = 0;
      return;
    case Action::kVolatileWriteEnable: state_.volatile_write_enabled = true; return;
    case Action::kWriteDisable: state_.write_enabled = false; return;
    case Action::kLongAddresses: state_.long_addresses = true; return;
    case Action::kShortAddresses:
      // Commands with three address bytes now reach the upper 16 MiB until the register is
      // written: 0x03 with address 0 reads from 0x01000000.
      if (std::exchange(state_.long_addresses, false) && kind_->has_extended_address) state_.extended_address |= 1;
      return;
    case Action::kSleep: state_.sleeping = true; return;
    case Action::kWake: state_.sleeping = false; return;
    case Action::kEnableReset: state_.reset_enabled = true; return;
    case Action::kReset:
      if (reset_was_enabled) reset();
      return;
    default: return;
  }
}

namespace {

// Both ranges exclude their end, so neighbours don't overlap. The range {0, 0} of an unprotected
// chip overlaps nothing.
bool overlaps(SpiNor::Range range, uint64_t start, uint64_t length) {
  return start < range.start + range.length && range.start < start + length;
}

// In chips with ECC, 16 bytes have a common code, so they can't be programmed again before they are erased.
bool programs_again(const Image &image, uint64_t address, std::span<const std::byte> bytes) {
  std::array<std::byte, 16> old;
  for (uint64_t unit = address / old.size() * old.size(); unit < address + bytes.size(); unit += old.size()) {
    image.read(unit, old);
    // A blank unit may take any data, even if only part of it is sent.
    if (is_blank(old)) continue;
    // Only clearing a further bit counts: 0xf0 over 0xf0 is allowed, 0x0f over 0xf0 isn't. For
    // places before the address, the subtraction wraps to a huge number and fails the comparison
    // with the size.
    for (size_t i = 0; i < old.size(); i++)
      if (uint64_t at = unit + i - address; at < bytes.size() && (old[i] & bytes[at]) != old[i]) return true;
  }
  return false;
}

}  // namespace

void SpiNor::program(const SpiWires &wires) {
  // Used up even if the page turns out to be protected. In that case the chip doesn't become busy
  // or report an error, so a host notices only by reading back.
  if (!std::exchange(state_.write_enabled, false)) return;
  uint64_t start = state_.address % kind_->size / SpiNorState::kPage * SpiNorState::kPage;
  if (overlaps(protected_range(), start, SpiNorState::kPage)) return;
  const SpiNorFaults faults = state_.planned_faults.during(kWrites, state_.faults);
  std::array<std::byte, SpiNorState::kPage> content;
  state_.image.read(start, content);
  // Places that weren't sent keep their content, and bits can only be cleared: 0x3c over 0xf0
  // gives 0x30.
  for (size_t i = 0; i < content.size(); i++)
    if (state_.page_filled[i]) content[i] &= state_.page[i];
  if (kind_->has_ecc && programs_again(state_.image, start, content)) {
    state_.program_error = true;
    state_.busy_until = kForever;  // until the error is cleared
    return;
  }
  // With this fault the chip is busy as usual but the page stays as it was.
  if (!faults.keeps_data) state_.image.program(start, content, content.size());
  be_busy(wires, kPageProgram, faults);
}

void SpiNor::erase(const SpiWires &wires, uint64_t length, Nanoseconds time) {
  if (!std::exchange(state_.write_enabled, false)) return;
  // Any address in the sector will do: 0x12345 with 4 KiB starts at 0x12000. For the whole chip
  // this is 0.
  uint64_t start = state_.address % kind_->size / length * length;
  // One protected byte in the range stops the whole erase, so the chip can't be erased as a whole
  // while anything is protected.
  if (overlaps(protected_range(), start, length)) return;
  constexpr size_t kStep = 4096;
  uint64_t first_large = kind_->small_at_start, end_of_large = kind_->size - kind_->small_at_end;
  // Large and small sectors have their own commands; only the command for the whole chip erases both.
  if (length == kind_->sector) {
    // Cuts off the small sectors: in S25HL512T, 0xd8 at address 0 erases from 64 KiB to 256 KiB.
    // Kinds without small sectors keep the full length.
    uint64_t end = std::min(start + length, end_of_large);
    start = std::max(start, first_large);
    length = end - start;
  } else if (kind_->sector > 64 << 10 && length < kind_->sector && start >= first_large && start < end_of_large) {
    // In chips with large sectors, 0x20 in the middle does nothing, though it has used up
    // write_enabled.
    return;
  }
  const SpiNorFaults faults = state_.planned_faults.during(kErases, state_.faults);
  if (!faults.keeps_data) state_.image.fill(start, length, std::byte(0xff), kStep);
  be_busy(wires, time, faults);
}

void SpiNor::write_configuration() {
  constexpr uint32_t kProtocol = 0, kLatency = 0x300;
  constexpr uint8_t kBothEdges = 2;
  if (!std::exchange(state_.write_enabled, false)) return;
  // Takes effect from the next selection on: the host must then use eight lines and both edges.
  // Any other value returns to plain mode.
  if (state_.address == kProtocol) state_.octal = uint8_t(state_.page[0]) == kBothEdges;
  if (state_.address == kLatency) state_.latency = uint8_t(state_.page[0]) & 7;
}

void SpiNor::write_status(const SpiWires &wires) {
  bool lasting = std::exchange(state_.write_enabled, false);
  // The exchange comes first so that both flags are used up even when both were set.
  if (!std::exchange(state_.volatile_write_enabled, false) && !lasting) return;
  // The lock bit works together with the pin: either one alone doesn't prevent writing.
  if (state_.status[0] & kLocked && state_.faults.write_protect_pin && !has_four_lines()) return;
  // 0x01 can write the first two registers in one go; the other commands write one each. More data
  // than that cancels the write.
  size_t first = state_.command->detail - 1, count = first == 0 ? 2 : 1;
  if (state_.bytes > count) return;
  // Must precede the loop, so that a second byte, if sent, still sets the register.
  if (first == 0 && kind_->clears_second_status) state_.status[1] = 0;
  for (size_t i = 0; i < state_.bytes; i++)
    state_.status[first + i] = uint8_t(state_.page[i]) & kWritableStatus[first + i];
  // After 0x50 the new value applies at once, without busy time and without being counted as a
  // write.
  if (!lasting) return;
  state_.status_writes++;
  be_busy(wires, kStatusWrite);
}

}  // namespace tarn::simboard
