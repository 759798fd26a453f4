// See hyperflash.h.
#include "simboard/media/flash/hyperflash.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace tarn::simboard {

namespace {

// Simulates a flash chip that the host drives with 16-bit writes and reads byte by byte. write()
// is a state machine over state_.mode: two unlock writes lead to command(), which selects
// programming, erasing, the description or a register for the next read. program() and erase()
// change the image at once and set busy_until, so afterwards the clock decides what read()
// answers. fail() collects error bits in state_.failures, where they outlast later operations
// until the host clears them or the power changes. sector_at() gives the sector borders for
// erasing, wear and buffered writes.
constexpr uint64_t kUnlock1 = 0x555, kUnlock2 = 0x2aa, kQuery = 0x55;  // in words
constexpr uint64_t kSector = 0x40000, kSmall = 0x1000, kLine = 512;

constexpr uint16_t kReady = 1 << 7, kEraseFailed = 1 << 5, kProgramFailed = 1 << 4, kBufferAborted = 1 << 3;

constexpr Nanoseconds kWordTime = 100 * kMicrosecond, kBufferTime = 500 * kMicrosecond,
                      kSmallEraseTime = 40 * kMillisecond, kEraseTime = 700 * kMillisecond;

// The answers of the CFI query, from word 0x10 on: x16, AMD commands, 512-byte buffer, 256 sectors of 256 KiB.
constexpr uint8_t kCfiRecord[] = {
    'Q', 'R', 'Y', 2, 0, 0x40, 0,    0, 0, 0, 0, 0x17, 0x19, 0, 0, 9, 9, 10, 19, 2, 2, 2, 2,
    26,  1,   0,   9, 0, 1,    0xff, 0, 0, 4, 0, 0,    0,    0, 0, 0, 0, 0,  0,  0, 0, 0,
};

}  // namespace

// The image must fill the chip exactly, because later range checks use shape_.size. Chips with a
// CFI record start with uniform sectors; the others keep the default of State, small sectors at
// the bottom.
HyperFlash::HyperFlash(const Shape &shape, const Clock &clock, Image image) : shape_(shape), clock_(clock) {
  if (image.size() != shape.size)
    throw std::runtime_error("the image of a " + std::string(shape.name) + " must have " + std::to_string(shape.size) +
                             " bytes");
  state_.image = std::move(image);
  if (shape.describes_by_cfi) state_.sectors = Sectors::kUniform;
}

// Switching on and switching off have the same effect: the command sequence, a pending register
// read, the error bits and the busy time are dropped. The image, sector layout, worn sectors and
// faults stay. The write buffer needs no clearing, because kBufferCount fills it anew.
void HyperFlash::set_powered(bool) {
  state_.mode = Mode::kArray;
  state_.one_read = OneRead::kNothing;
  state_.failures = 0;
  state_.busy_until = 0;
}

HyperFlash::Sector HyperFlash::sector_at(uint64_t address) const {
  // For an address past the end this wraps to a huge number, so such an address doesn't count as
  // being in the last 256 KiB.
  uint64_t from_end = shape_.size - 1 - address;
  auto small = [&](uint64_t small_area) -> Sector {  // the small sectors replace a part of the first or last 256 KiB
    uint64_t start = address / kSector * kSector;
    bool at_bottom = start == 0;
    // What the small sectors leave over is one larger sector, after them at the bottom and before
    // them at the top. With 32 small sectors at the bottom, address 0x1234 gives {0x1000, 0x1000}
    // and 0x30000 gives {0x20000, 0x20000}.
    uint64_t rest_start = at_bottom ? small_area : start, rest_size = kSector - small_area;
    if (address >= rest_start && address < rest_start + rest_size) return {rest_start, rest_size};
    return {address / kSmall * kSmall, kSmall};
  };
  bool first = address < kSector, last = from_end < kSector;
  switch (state_.sectors) {
    case Sectors::kSmallAtBottom:
      if (first) return small(32 * kSmall);
      break;
    case Sectors::kSmallAtTop:
      if (last) return small(32 * kSmall);
      break;
    case Sectors::kSmallAtBothEnds:
      // Here 16 small sectors take 64 KiB at either end, and the sector beside them has 192 KiB.
      if (first || last) return small(16 * kSmall);
      break;
    case Sectors::kUniform: break;
  }
  return {address / kSector * kSector, kSector};
}

// The block that all addresses of a buffered write must be in: a sector of 256 KiB, or 4 KiB of a smaller sector.
uint64_t HyperFlash::command_block(uint64_t address) const {
  Sector sector = sector_at(address);
  return sector.size == kSector ? sector.start : address / kSmall * kSmall;
}

uint16_t HyperFlash::status() const {
  // A busy chip reports 0, so an error that fail() has already recorded shows up together with
  // kReady when the time is over.
  return clock_.now() < state_.busy_until ? 0 : uint16_t(kReady | state_.failures);
}

uint16_t HyperFlash::configuration(OneRead which) const {
  // The first register reads 0 both for small sectors at the bottom and at both ends; bit 2 of the
  // second register tells these two apart.
  if (which == OneRead::kConfiguration2) return state_.sectors == Sectors::kSmallAtBothEnds ? 1 << 2 : 0;
  if (state_.sectors == Sectors::kUniform) return 1 << 9;
  return state_.sectors == Sectors::kSmallAtTop ? 1 << 8 : 0;
}

uint16_t HyperFlash::described_word(uint64_t address) const {
  // CFI positions count words, but the address counts bytes: byte address 0x20 is word 0x10, the
  // first entry of the record. The switch further down uses byte addresses directly.
  uint64_t word = address / 2;
  if (shape_.describes_by_cfi) {
    if (word >= 0x10 && word - 0x10 < std::size(kCfiRecord)) return kCfiRecord[word - 0x10];
    constexpr uint64_t kExtended = 0x40;
    constexpr std::string_view kVersion = "PRI15";
    if (word >= kExtended && word - kExtended < kVersion.size()) return uint8_t(kVersion[word - kExtended]);
    if (word == kExtended + 0x13) return 1;  // there is a status register
    return word == 0 ? 1 : word == 1 ? 0x7e : word == 0xe ? shape_.device : 0;
  }
  switch (address) {
    case 0: return 'S' | 'F' << 8;
    case 2: return 'D' | 'P' << 8;
    case 4: return 0x0108;
    case 0x1000: return 0x34;
    case 0x1002: return shape_.device;
    case 0x1004: return shape_.device2;
    default: return 0xffff;
  }
}

void HyperFlash::read(uint64_t address, std::span<std::byte> bytes) {
  auto fill = [&](auto word_at) {
    for (size_t i = 0; i < bytes.size(); i++) {
      // The word comes from the even address below, and an odd address takes its high byte:
      // address 3 uses bits 8 to 15 of the word at 2.
      uint16_t word = word_at((address + i) & ~uint64_t(1));
      bytes[i] = std::byte(uint8_t(word >> ((address + i) % 2 * 8)));
    }
  };
  // The exchange makes a register selection last for one read() of any length. It is answered
  // before the busy check, since the host polls the status while the chip is busy.
  OneRead one_read = std::exchange(state_.one_read, OneRead::kNothing);
  if (one_read == OneRead::kStatus) return fill([&](uint64_t) { return status(); });
  if (one_read != OneRead::kNothing) return fill([&](uint64_t) { return configuration(one_read); });
  if (clock_.now() < state_.busy_until) return fill([](uint64_t at) { return uint16_t(0xbad0 ^ at); });
  if (state_.mode == Mode::kDescription) return fill([&](uint64_t at) { return described_word(at); });
  // A read that goes even partly past the end returns 0xff throughout, without touching the image.
  if (address + bytes.size() > shape_.size) return fill([](uint64_t) { return uint16_t(0xffff); });
  state_.image.read(address, bytes);
}

// Bits are added to those of earlier errors, and the current command sequence is given up.
void HyperFlash::fail(uint16_t bits) {
  state_.failures |= bits;
  state_.mode = Mode::kArray;
}

void HyperFlash::write(uint64_t address, uint16_t word) {
  uint64_t offset = address / 2;
  uint64_t low = offset & 0x7ff;  // the chip ignores the other address bits
  bool busy = clock_.now() < state_.busy_until;
  bool first = low == kUnlock1 && word == 0xaa, second = low == kUnlock2 && word == 0x55;
  // These two commands need no unlock writes. Asking for the status works on a busy chip too, but
  // the errors can't be cleared until it is ready.
  if (low == kUnlock1 && (word == 0x70 || word == 0x71)) {
    if (word == 0x70) state_.one_read = OneRead::kStatus;
    else if (!busy) state_.failures = 0;
    return;
  }
  if (busy) return;
  // Steps that expect data, a count or a confirmation come before the general commands, because a
  // value such as 0xf0 may be data here and must not act as a reset.
  switch (state_.mode) {
    case Mode::kProgram: {
      state_.mode = Mode::kArray;
      const std::byte bytes[] = {std::byte(uint8_t(word)), std::byte(uint8_t(word >> 8))};
      return program(address, bytes, kWordTime);
    }
    case Mode::kBufferCount:
      // The host sends the number of words minus one: 0xff announces 256 words, which fill the 512
      // bytes, and 0x100 is refused.
      state_.words_left = word + 1u;
      state_.buffer_line = ~uint64_t(0);
      // Bytes that the host doesn't send stay 0xff. As program() combines old and new content with
      // AND, they leave the array unchanged.
      state_.buffer.assign(kLine, std::byte(0xff));
      state_.mode = Mode::kBufferData;
      // fail() has to come after the change to kBufferData, since it sets the mode back to kArray.
      if (word >= kLine / 2 || command_block(address) != state_.buffer_sector) fail(kBufferAborted | kProgramFailed);
      return;
    case Mode::kBufferData: return take_buffer_word(address, word);
    case Mode::kBufferConfirm:
      if (word != 0x29 || command_block(address) != state_.buffer_sector) return fail(kBufferAborted | kProgramFailed);
      state_.mode = Mode::kArray;
      return program(state_.buffer_line, state_.buffer, kBufferTime);
    default: break;
  }
  if (word == 0xf0 || word == 0xff) {
    state_.mode = Mode::kArray;
    return;
  }
  if (word == 0x98 && ((offset & 0xff) == kQuery || low == kUnlock1)) {
    state_.mode = Mode::kDescription;
    return;
  }
  // A wrong write within a sequence leads back to kArray, so the host must start again. An erase
  // takes six writes: 0xaa, 0x55, 0x80, 0xaa, 0x55, and 0x30 at an address in the sector.
  switch (state_.mode) {
    case Mode::kArray:
    case Mode::kDescription:
      if (first) state_.mode = Mode::kUnlock1;
      return;
    case Mode::kUnlock1: state_.mode = second ? Mode::kCommand : Mode::kArray; return;
    case Mode::kCommand: return command(address, word);
    case Mode::kErase: state_.mode = first ? Mode::kEraseUnlock1 : Mode::kArray; return;
    case Mode::kEraseUnlock1: state_.mode = second ? Mode::kEraseUnlock2 : Mode::kArray; return;
    case Mode::kEraseUnlock2:
      state_.mode = Mode::kArray;
      if (word == 0x30) erase(address);
      return;
    default: state_.mode = Mode::kArray;
  }
}

void HyperFlash::command(uint64_t address, uint16_t word) {
  state_.mode = Mode::kArray;
  // This command is accepted at any address, because its address selects the block for the buffer.
  // The commands below must go to kUnlock1.
  if (word == 0x25) {
    state_.buffer_sector = command_block(address);
    state_.mode = Mode::kBufferCount;
    return;
  }
  if ((address / 2 & 0x7ff) != kUnlock1) return;
  switch (word) {
    case 0xa0: state_.mode = Mode::kProgram; break;
    case 0x80: state_.mode = Mode::kErase; break;
    case 0x90: state_.mode = Mode::kDescription; break;
    case 0xc7: state_.one_read = OneRead::kConfiguration1; break;
    case 0xc9: state_.one_read = OneRead::kConfiguration2; break;
  }
}

// All words in the buffer must belong to the same 512 bytes of the array.
void HyperFlash::take_buffer_word(uint64_t address, uint16_t word) {
  uint64_t line = address / kLine * kLine;
  // The first data word chooses the line; the later ones may come in any order within it.
  if (state_.buffer_line == ~uint64_t(0)) state_.buffer_line = line;
  if (line != state_.buffer_line || command_block(address) != state_.buffer_sector)
    return fail(kBufferAborted | kProgramFailed);
  state_.buffer[address - line] = std::byte(uint8_t(word));
  state_.buffer[address - line + 1] = std::byte(uint8_t(word >> 8));
  if (!--state_.words_left) state_.mode = Mode::kBufferConfirm;
}

void HyperFlash::program(uint64_t address, std::span<const std::byte> bytes, Nanoseconds time) {
  const FlashFaults faults = state_.planned_faults.during(kWrites, state_.faults);
  // The busy time starts before the checks, so a failed operation takes as long as a good one.
  be_busy(time, faults);
  if (faults.program_fails) return fail(kProgramFailed);
  if (address + bytes.size() > shape_.size || state_.worn.contains(sector_at(address).start))
    return fail(kProgramFailed);
  std::vector<std::byte> content(bytes.size());
  state_.image.read(address, content);
  // Programming can clear bits but not set them: 0xf0 programmed with 0x3c gives 0x30.
  for (size_t i = 0; i < bytes.size(); i++) content[i] &= bytes[i];
  state_.image.program(address, content, 128);
}

void HyperFlash::erase(uint64_t address) {
  // An address outside the chip fails at once, without any busy time.
  if (address >= shape_.size) return fail(kEraseFailed);
  Sector sector = sector_at(address);
  const FlashFaults faults = state_.planned_faults.during(kErases, state_.faults);
  be_busy(sector.size == kSmall ? kSmallEraseTime : kEraseTime, faults);
  if (faults.erase_fails || state_.worn.contains(sector.start)) return fail(kEraseFailed);
  state_.image.fill(sector.start, sector.size, std::byte(0xff), std::min<uint64_t>(sector.size, 0x8000));
}

}  // namespace tarn::simboard
