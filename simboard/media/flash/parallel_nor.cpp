// See parallel_nor.h.
#include "simboard/media/flash/parallel_nor.h"

#include <bit>
#include <stdexcept>

namespace tarn::simboard {

namespace {

using Language = ParallelNorKind::Language;

// Simulates one or two 16-bit flash chips on a memory bus. read() and write() split an access into
// words and pass them to the chip that owns them. Depending on the kind's language,
// command_with_status() or command_with_toggling() then advances the chip's step, and its mode
// decides what read_word() returns. Both command sets end in the same program() and erase(), which
// change the shared image immediately and let busy_until stand for the time needed. Errors go
// through fail(): one language reports them in a status register, the other by a failed mode that
// lasts until a reset.
enum Status : uint8_t {
  kReady = 0x80,
  kEraseFailed = 0x20,
  kProgramFailed = 0x10,
  kLocked = 0x02,
  kWrongSequence = kEraseFailed | kProgramFailed,
};

// Data lines of a busy chip with toggle bits.
constexpr uint16_t kInverted = 0x80, kToggle = 0x40, kTimeExceeded = 0x20;

// kWordProgram also serves as the time for changing block locks.
constexpr Nanoseconds kWordProgram = 60 * kMicrosecond, kBufferProgram = 300 * kMicrosecond,
                      kBlockErase = 500 * kMillisecond;

}  // namespace

const ParallelNorKind ParallelNorKind::kStatusRegister16M{Language::kStatusRegister, 0x89, 0x0018, {},
                                                          {{128, 128 << 10}},        32};
const ParallelNorKind ParallelNorKind::kToggleBits32M{Language::kToggleBits, 0x01, 0x227e, {0x2222, 0x2201},
                                                      {{256, 128 << 10}},    64};

uint64_t ParallelNorKind::size() const {
  uint64_t size = 0;
  // The cast makes the product 64 bits wide, so that large regions can't overflow.
  for (const Region &region : regions) size += uint64_t(region.blocks) * region.block_size;
  return size;
}

ParallelNor::ParallelNor(uint64_t base, const ParallelNorKind &kind, Image image, Clock &clock, PowerSupply &power)
    : StatefulPeripheral("parallel NOR flash", base, image.size()), kind_(kind), clock_(clock) {
  // The number of chips follows from the image: 32 MiB with a kind of 16 MiB means two chips side
  // by side. An empty image, a remainder or more than two chips is refused.
  size_t chips = image.size() / kind.size();
  if (image.size() % kind.size() || !chips || chips > 2)
    throw std::runtime_error("the image of a parallel NOR flash must have the size of one or two chips");
  uint32_t blocks = 0;
  for (auto &region : kind.regions) blocks += region.blocks;
  image.set_power(&power);
  state.image = std::move(image);
  state.chips.resize(chips);
  for (Chip &chip : state.chips) chip.locked.resize(blocks);
}

// The chips' reset pins are connected to the board's reset.
void ParallelNor::reset(Reset) {
  for (Chip &chip : state.chips) {
    // Locks and injected faults outlive the reset, while mode, step, errors and busy time start
    // afresh. Array content isn't rolled back, because program() and erase() have already written
    // it.
    Chip fresh;
    fresh.locked = chip.locked;
    fresh.faults = chip.faults;
    chip = fresh;
  }
}

// The bus is as wide as all chips together, and each chip is connected to its own 16 data lines.
uint32_t ParallelNor::read(uint32_t offset, unsigned width) {
  size_t chips = state.chips.size();
  uint32_t value = 0;
  for (unsigned done = 0; done < width;) {
    uint32_t place = offset + done, word = place / 2 / uint32_t(chips);
    // A piece ends at the next word border, so a 4-byte read at offset 1 is made of 1, 2 and 1
    // bytes. An odd place takes the high byte of its word.
    unsigned shift = place % 2 * 8, length = std::min(width - done, 2 - place % 2);
    uint32_t part = read_word(place / 2 % chips, word) >> shift & (length == 2 ? 0xffff : 0xff);
    value |= part << done * 8;
    done += length;
  }
  return value;
}

void ParallelNor::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width < 2 || offset % 2) return violation("the flash can only be written in aligned words of 16 bits", offset);
  size_t chips = state.chips.size();
  for (unsigned done = 0; done < width; done += 2) {
    // With two chips, a 32-bit write at offset 0x1554 gives places 0xaaa and 0xaab, which are word
    // 0x555 of chip 0 and of chip 1. The host can thus send a command to both chips in one access.
    // With one chip, the two halves go to successive words, the low half first.
    uint32_t place = (offset + done) / 2;
    write_word(place % chips, place / uint32_t(chips), uint16_t(value >> done * 8));
  }
}

ParallelNor::Block ParallelNor::block_at(uint32_t word) const {
  // The modulo folds addresses past the chip's end back into it, so the loop always finds a
  // region. For blocks of 128 KiB, word 0x18000 is byte 0x30000, which lies in block 1 with start
  // 0x20000.
  uint32_t offset = uint32_t(word * 2 % kind_.size()), start = 0, number = 0;
  for (auto &region : kind_.regions) {
    uint32_t length = region.blocks * region.block_size;
    if (offset < start + length) {
      uint32_t index = (offset - start) / region.block_size;
      return {number + index, start + index * region.block_size, region.block_size};
    }
    start += length;
    number += region.blocks;
  }
  return {};
}

uint16_t ParallelNor::stored(size_t chip, uint32_t word) const {
  std::array<std::byte, 2> bytes;
  // The chips' words alternate in the image: of two chips, word 5 of chip 1 is at byte (5 * 2 + 1)
  // * 2 = 22.
  state.image.read((uint64_t(word) * state.chips.size() + chip) * 2, bytes);
  return uint16_t(uint16_t(bytes[0]) | uint16_t(bytes[1]) << 8);
}

bool ParallelNor::is_busy(const Chip &chip) const {
  // A busy_until of 0 means that no operation has started since the reset. Without this test, a
  // chip with the stays_busy fault would be busy before its first operation.
  return chip.busy_until && (chip.faults.stays_busy || clock_.now() < chip.busy_until);
}

uint16_t ParallelNor::read_word(size_t index, uint32_t word) {
  Chip &chip = state.chips[index];
  // Chips with toggle bits answer like this whatever was selected for reading. Bit 7 is the
  // inverse of the stored bit, which is already the new one, so after an erase it reads 0 until
  // the time is over. Bit 6 changes with every such read; the counter isn't cleared between
  // operations, as just the change matters.
  if (kind_.language == Language::kToggleBits && (is_busy(chip) || chip.mode == Chip::Mode::kFailed)) {
    uint16_t data = ~stored(index, word) & kInverted;
    if (chip.reads++ % 2) data |= kToggle;
    return chip.mode == Chip::Mode::kFailed ? data | kTimeExceeded : data;
  }
  switch (chip.mode) {
    // The error bits stay hidden while the chip is busy.
    case Chip::Mode::kStatus: return is_busy(chip) ? 0 : kReady | chip.status;
    case Chip::Mode::kQuery: return described(word);
    case Chip::Mode::kId:
      // The numbers repeat every 0x10000 words, or 128 KiB. This is the block size of both kinds
      // defined above, so word 2 of a block tells whether that block is locked.
      if (word % 0x10000 == 0) return kind_.manufacturer;
      if (word % 0x10000 == 1) return kind_.device;
      if (word % 0x10000 == 2) return chip.locked[block_at(word).number];
      if (word == 0x0e || word == 0x0f) return kind_.further_device[word - 0x0e];
      return 0xffff;
    default: return stored(index, word);
  }
}

uint8_t ParallelNor::described(uint32_t word) const {
  bool toggles = kind_.language == Language::kToggleBits;
  constexpr uint8_t kExtended = 0x40;
  // Chips with small sectors at the top list their regions as if these were at the bottom.
  bool top_boot = toggles && kind_.regions.back().block_size < kind_.regions.front().block_size;
  // Sizes are given as powers of two: a buffer of 32 bytes yields 5.
  uint8_t buffer = uint8_t(std::countr_zero(kind_.buffer_size));
  // From word 0x10: the name, the command set, the address of its extended table, no second command set, voltages. Then
  // typical times as powers of two, in microseconds or (for erasing) milliseconds, and the factors for the maximum
  // times.
  const uint8_t table[] = {'Q',
                           'R',
                           'Y',
                           uint8_t(toggles ? 2 : 1),
                           0,
                           kExtended,
                           0,
                           0,
                           0,
                           0,
                           0,
                           0x27,
                           0x36,
                           0,
                           0,
                           6,
                           8,
                           9,
                           0,
                           3,
                           3,
                           3,
                           0,
                           uint8_t(std::countr_zero(kind_.size())),
                           uint8_t(toggles ? 2 : 1),
                           0,
                           buffer,
                           0,
                           uint8_t(kind_.regions.size())};
  if (word < 0x10) return 0;
  uint32_t place = word - 0x10;
  if (place < sizeof table) return table[place];
  place -= sizeof table;
  if (place / 4 < kind_.regions.size()) {
    size_t number = place / 4;
    auto &region = kind_.regions[top_boot ? kind_.regions.size() - 1 - number : number];
    // Four bytes describe a region, lowest first: the number of blocks minus one, then the block
    // size in units of 256 bytes. 128 blocks of 128 KiB give 0x0200007f, read as 0x7f, 0, 0, 2.
    return uint8_t(((region.blocks - 1) | region.block_size / 256 << 16) >> place % 4 * 8);
  }
  constexpr uint8_t kFurther[] = {'P', 'R', 'I', '1', '3'};
  constexpr uint32_t kBootSectors = 0x0f;
  constexpr uint8_t kAtTop = 3;
  // For words below 0x40 the subtraction wraps to a huge number, so the gap before the extended
  // table reads as 0.
  place = word - kExtended;
  if (place == kBootSectors && top_boot) return kAtTop;
  return place < sizeof kFurther ? kFurther[place] : 0;
}

void ParallelNor::write_word(size_t index, uint32_t word, uint16_t value) {
  // A busy chip ignores all writes, including a request to reset it or to clear its errors.
  if (is_busy(state.chips[index])) return;
  if (kind_.language == Language::kToggleBits) command_with_toggling(index, word, value);
  else command_with_status(index, word, value);
}

// Status bits add up until they are cleared. A toggle-bit chip also enters kFailed, which it
// leaves by command 0xf0 or a board reset.
void ParallelNor::fail(Chip &chip, uint8_t status) {
  chip.status |= status;
  if (kind_.language == Language::kToggleBits) chip.mode = Chip::Mode::kFailed;
}

// The list must not be empty. Checking the lock of the first word is enough, because both command
// sets keep the words of a buffer within one block.
void ParallelNor::program(size_t index, const std::vector<std::pair<uint32_t, uint16_t>> &words) {
  Chip &chip = state.chips[index];
  be_busy(chip, words.size() > 1 ? kBufferProgram : kWordProgram);
  if (chip.locked[block_at(words.front().first).number]) return fail(chip, kProgramFailed | kLocked);
  if (chip.faults.program_fails) return fail(chip, kProgramFailed);
  for (auto [word, value] : words) {
    // Bits can only go from 1 to 0: old 0x00ff and new 0x0ff0 give 0x00f0. A toggle-bit chip
    // reports this difference as a failure but still programs the remaining words; a
    // status-register chip accepts it silently.
    uint16_t old = stored(index, word), result = old & value;
    std::array<std::byte, 2> bytes{std::byte(uint8_t(result)), std::byte(uint8_t(result >> 8))};
    state.image.program((uint64_t(word) * state.chips.size() + index) * 2, bytes, bytes.size());
    // Only erasing sets bits to 1.
    if (kind_.language == Language::kToggleBits && result != value) fail(chip, kProgramFailed);
  }
}

void ParallelNor::erase(size_t index, Block block) {
  Chip &chip = state.chips[index];
  be_busy(chip, kBlockErase);
  if (chip.locked[block.number]) return fail(chip, kEraseFailed | kLocked);
  if (chip.faults.erase_fails) return fail(chip, kEraseFailed);
  size_t chips = state.chips.size();
  constexpr size_t kStep = 4096;
  if (chips == 1) {
    state.image.fill(block.start, block.size, std::byte(0xff), kStep);
    return;
  }
  // In the image, the words of the two chips alternate.
  std::vector<std::byte> step(kStep);
  // A block of one chip is spread over twice its size in the image, so start and end are
  // multiplied by the number of chips.
  for (uint64_t offset = block.start * chips; offset < (block.start + block.size) * chips; offset += kStep) {
    state.image.read(offset, step);
    // Only this chip's words are set to 0xff, for chip 1 bytes 2, 3, 6, 7 and so on. The other
    // chip's words are written back as they were read.
    for (size_t i = index * 2; i < kStep; i += chips * 2) step[i] = step[i + 1] = std::byte(0xff);
    // If the image reports false, the erase ends here and the rest of the block keeps its old
    // content.
    if (!state.image.program(offset, step, kStep)) return;
  }
}

void ParallelNor::command_with_status(size_t index, uint32_t word, uint16_t value) {
  using Step = Chip::Step;
  using Mode = Chip::Mode;
  Chip &chip = state.chips[index];
  uint8_t command = uint8_t(value);
  // Every step that waits for another write also switches reads to the status, which remains
  // selected after the operation until the host sends another read command such as 0xff.
  auto go_on = [&](Step step) {
    chip.step = step;
    chip.mode = Mode::kStatus;
  };
  // A pending step takes the write before it can count as a command, so 0xff after 0x40 is data.
  // The exchange ends the sequence unless a case continues it with go_on().
  switch (std::exchange(chip.step, Step::kNone)) {
    case Step::kProgram: return program(index, {{word, value}});
    case Step::kEraseConfirm:
      if (command == 0xd0) return erase(index, block_at(word));
      return fail(chip, kWrongSequence);
    case Step::kLock:
      if (command == 0x01) chip.locked[block_at(word).number] = true;
      else if (command == 0xd0) chip.locked.assign(chip.locked.size(), false);
      else return fail(chip, kWrongSequence);
      return be_busy(chip, kWordProgram);
    case Step::kBufferCount:
      // The count is sent minus one: with a buffer of 32 bytes, 15 announces 16 words and 16 is an
      // error.
      if (value >= kind_.buffer_size / 2) return fail(chip, kWrongSequence);
      chip.buffer.clear();
      chip.buffer_left = value + 1u;
      return go_on(Step::kBufferData);
    case Step::kBufferData:
      // Words may have any addresses within the block given with command 0xe8, because each is
      // kept with its own address.
      if (block_at(word).number != chip.buffer_block) return fail(chip, kWrongSequence);
      chip.buffer.emplace_back(word, value);
      return go_on(--chip.buffer_left ? Step::kBufferData : Step::kBufferConfirm);
    case Step::kBufferConfirm:
      if (command == 0xd0) return program(index, chip.buffer);
      return fail(chip, kWrongSequence);
    default: break;
  }
  switch (command) {
    case 0xff: chip.mode = Mode::kArray; break;
    case 0x90: chip.mode = Mode::kId; break;
    case 0x98: chip.mode = Mode::kQuery; break;
    case 0x70: chip.mode = Mode::kStatus; break;
    case 0x50: chip.status = 0; break;
    case 0x10:
    case 0x40: go_on(Step::kProgram); break;
    case 0x20: go_on(Step::kEraseConfirm); break;
    case 0x60: go_on(Step::kLock); break;
    case 0xe8:
      chip.buffer_block = block_at(word).number;
      go_on(Step::kBufferCount);
      break;
    default: break;
  }
}

void ParallelNor::command_with_toggling(size_t index, uint32_t word, uint16_t value) {
  using Step = Chip::Step;
  using Mode = Chip::Mode;
  Chip &chip = state.chips[index];
  uint8_t command = uint8_t(value);
  // Only the low 11 bits of the address count for the unlock keys, so they work in any block.
  uint32_t place = word & 0x7ff;
  bool first_key = place == 0x555 && command == 0xaa, second_key = place == 0x2aa && command == 0x55;
  auto back_to_array = [&] {
    chip.mode = Mode::kArray;
    chip.status = 0;
  };
  // The exchange drops the sequence unless a case sets the next step, so a wrong key means
  // starting again. The mode stays as it is meanwhile, and the array can still be read between the
  // writes.
  switch (std::exchange(chip.step, Step::kNone)) {
    case Step::kUnlocked1:
      if (second_key) chip.step = Step::kUnlocked2;
      return;
    case Step::kUnlocked2:
      // The buffer command may go to any address, since this selects the block; 0xa0, 0x80 and
      // 0x90 must go to word 0x555.
      if (command == 0x25) {
        chip.buffer_block = block_at(word).number;
        chip.step = Step::kBufferCount;
      } else if (place == 0x555 && command == 0xa0) chip.step = Step::kProgram;
      else if (place == 0x555 && command == 0x80) chip.step = Step::kEraseSetup;
      else if (place == 0x555 && command == 0x90) chip.mode = Mode::kId;
      else if (command == 0xf0) back_to_array();
      return;
    case Step::kEraseSetup:
      if (first_key) chip.step = Step::kEraseUnlocked1;
      return;
    case Step::kEraseUnlocked1:
      if (second_key) chip.step = Step::kEraseUnlocked2;
      return;
    case Step::kEraseUnlocked2:
      if (command == 0x30) erase(index, block_at(word));
      return;
    case Step::kProgram: return program(index, {{word, value}});
    case Step::kBufferCount:
      if (block_at(word).number != chip.buffer_block || value >= kind_.buffer_size / 2)
        return fail(chip, kWrongSequence);
      chip.buffer.clear();
      chip.buffer_left = value + 1u;
      chip.step = Step::kBufferData;
      return;
    case Step::kBufferData:
      // All words must be in the same aligned area, which has the size of the buffer.
      if (!chip.buffer.empty() && word / (kind_.buffer_size / 2) != chip.buffer[0].first / (kind_.buffer_size / 2))
        return fail(chip, kWrongSequence);
      // The first word sets the area for the others. With a buffer of 64 bytes, or 32 words, a
      // first word 0x45 allows 0x40 to 0x5f, and 0x60 fails.
      chip.buffer.emplace_back(word, value);
      chip.step = --chip.buffer_left ? Step::kBufferData : Step::kBufferConfirm;
      return;
    case Step::kBufferConfirm:
      // The confirmation must go to the block that command 0x25 selected; otherwise nothing is
      // programmed.
      if (command == 0x29 && block_at(word).number == chip.buffer_block) return program(index, chip.buffer);
      return fail(chip, kWrongSequence);
    default: break;
  }
  // 0xf0 is tested first, because it is the one command that a chip in kFailed still obeys. It
  // also clears the error bits.
  if (command == 0xf0) back_to_array();
  else if (chip.mode == Mode::kFailed) return;
  else if (first_key) chip.step = Step::kUnlocked1;
  else if ((word & 0xff) == 0x55 && command == 0x98) chip.mode = Mode::kQuery;
}

}  // namespace tarn::simboard
