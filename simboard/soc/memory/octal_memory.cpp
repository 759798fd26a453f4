// See octal_memory.h.
#include "simboard/soc/memory/octal_memory.h"

#include <algorithm>
#include <utility>

namespace tarn::simboard {

namespace {

// Simulates a controller that talks to serial memory chips, by single commands through registers
// or by loads from a mapped window. A register write goes through written() to start(), which
// sends instruction and address; push() and pop() then move the data, and finish() deselects the
// chip. Loads go to read_mapped(), which leaves the chip selected so that the next offset needs no
// new command. Wrong clock or delay settings raise no error by themselves: what is sent gets lost,
// what is received is corrupted. The address, or the instruction if there is no address phase,
// must be written last because it starts the command.
enum Register : uint32_t {
  kControl = 0x00,
  kDevice1 = 0x08,
  kDevice2 = 0x0c,
  kStatus = 0x20,
  kClear = 0x24,
  kLength = 0x40,
  kAddress = 0x48,
  kData = 0x50,
  kCommunication = 0x100,
  kTiming = 0x108,
  kInstruction = 0x110,
  kLatency = 0x200,
};

constexpr uint32_t kEnable = 1 << 0, kAbort = 1 << 1, kMode = 3 << 28;
constexpr uint32_t kIndirectWrite = 0, kIndirectRead = 1, kMapped = 3;
constexpr uint32_t kError = 1 << 0, kComplete = 1 << 1, kFifoReady = 1 << 2, kBusy = 1 << 5;
constexpr uint32_t kBypassDelay = 1 << 3;                          // of the first device register
constexpr uint32_t kHoldQuarterClock = 1 << 28, kShift = 1 << 30;  // of the timing register

constexpr uint32_t kFastest = 50'000'000;  // without the delay block

// The three phases in the communication register.
constexpr uint32_t kInstructionPhase = 0, kAddressPhase = 8, kDataPhase = 24;
// Zero leaves the phase out; otherwise it uses 2^(code - 1) lines, so code 4 means eight lines.
uint32_t width_code(uint32_t communication, uint32_t phase) { return communication >> phase & 7; }
bool is_dtr(uint32_t communication, uint32_t phase) { return communication >> phase >> 3 & 1; }
// The two-bit field holds the number of bytes minus one, which gives 1 to 4.
unsigned size_of(uint32_t communication, uint32_t phase) { return (communication >> phase >> 4 & 3) + 1; }

// Sends the highest of the `count` low bytes first: 0x1234 becomes 12 34 with a count of 2, and 00
// 00 12 34 with 4.
std::vector<std::byte> big_endian(uint64_t value, unsigned count) {
  std::vector<std::byte> bytes;
  while (count--) bytes.push_back(std::byte(uint8_t(value >> (8 * count))));
  return bytes;
}

}  // namespace

// --- The wires ---

SpiWires OctalInterface::wires(uint32_t width_code, bool dtr) const {
  // Code 0 has to be handled apart, because a shift by width_code - 1 would be undefined for it.
  return {clock_.now(), frequency(), width_code ? 1u << (width_code - 1) : 1u, dtr};
}

bool OctalInterface::catches_data(bool dtr) const {
  uint32_t delay = syscfg_.setting(delay_block_);
  bool on = delay & 1, bypassed = (delay >> 16 & 1) || (!dtr && (state.device1 & kBypassDelay));
  // A slow clock needs no tuning: it is enough that the delay block is on or bypassed.
  if (frequency() <= kFastest) return on || bypassed;
  // At higher speed the tap in bits 1 to 6 must lie in the eye. With the default eyes, tap 18
  // works only with the shift bit set (3 to 19), not without it (5 to 16).
  const Eye &eye = state.timing & kShift ? eyes.receive_late : eyes.receive;
  int tap = int(delay >> 1 & 0x3f);
  return on && !(state.device1 & kBypassDelay) && tap >= eye.first && tap <= eye.last;
}

// When both clock edges transfer data, they must be in the middle of each bit that is sent.
bool OctalInterface::sends_right(bool dtr) const {
  if (!dtr) return true;
  // With a divided kernel clock, the quarter-clock hold alone decides. Undivided, the tap in bits
  // 7 to 12 of the delay setting counts instead, and only above 50 MHz.
  if (state.device2 & 0xff) return state.timing & kHoldQuarterClock;
  int tap = int(syscfg_.setting(delay_block_) >> 7 & 0x3f);
  return frequency() <= kFastest || (tap >= eyes.send.first && tap <= eyes.send.last);
}

// A HyperFlash needs eight lines and both clock edges in all phases, four bytes of address, and time to answer.
bool OctalInterface::hyperbus_settings_fit() const {
  constexpr uint32_t kCommunicationOfHyperbus = 0x2c003c00, kWriteWithoutLatency = 1 << 1;
  // The latency in clocks becomes time at the present frequency: 7 clocks at 50 MHz are 140 ns. A
  // faster clock therefore needs a larger latency value.
  Nanoseconds access = Nanoseconds(state.latency >> 8 & 0xff) * kSecond / frequency();
  return state.communication == kCommunicationOfHyperbus && (state.latency & kWriteWithoutLatency) &&
         access >= HyperFlash::kAccessTime;
}

// --- Commands ---

bool OctalInterface::send_command(uint64_t address) {
  uint32_t how = state.communication;
  bool dtr = is_dtr(how, kInstructionPhase) || is_dtr(how, kAddressPhase) || is_dtr(how, kDataPhase);
  SpiChip *chip = selected();
  // Nothing has reached the chip at this point, so on failure it stays unselected. A single phase
  // on both clock edges is enough to require the right send delay.
  if (!chip || !sends_right(dtr)) return false;
  chip->select(wires(1, false));
  // A byte left over from an earlier read would otherwise come out as the first byte of this
  // command's data.
  state.second_byte.reset();
  auto send = [&](uint32_t phase, uint64_t value) {
    if (!width_code(how, phase)) return;
    chip->transfer(wires(width_code(how, phase), is_dtr(how, phase)), big_endian(value, size_of(how, phase)), {});
  };
  send(kInstructionPhase, state.instruction);
  send(kAddressPhase, address);
  if (uint32_t clocks = state.timing & 0x1f) chip->wait(wires(1, false), clocks);
  return true;
}

void OctalInterface::start() {
  if (!is_enabled() || mode() == kMapped) return;
  // A field value of n means 2^(n + 1) bytes, so 23 stands for 16 MiB. The largest value, 31,
  // gives 4 GiB, which needs 64 bits.
  uint64_t device_size = uint64_t(2) << (state.device1 >> 16 & 0x1f);
  if (width_code(state.communication, kAddressPhase) && state.address >= device_size) {
    state.flags |= kError;
    return;
  }
  state.running = true;
  state.out.clear();
  // The length register holds the number of bytes minus one: 0 asks for one byte.
  state.bytes_left = width_code(state.communication, kDataPhase) ? state.length + 1 : 0;
  state.unanswered = false;
  // A stalled command doesn't send its instruction. It stays busy, and status() withholds the FIFO
  // flag because of `unanswered`.
  if (stalled_) {
    stalled_--;
    state.unanswered = true;
    return;
  }
  // Nothing is sent to a HyperFlash yet; push() and pop() access it with complete addresses.
  if (is_hyperbus()) {
    state.unanswered = !hyperflash_ || !hyperbus_settings_fit() || !sends_right(true);
    if (mode() == kIndirectWrite) state.unanswered = false;  // the controller doesn't notice that a write got lost
    return;
  }
  bool reached = send_command(state.address);
  // With bit 29 of the communication register set, a read that didn't reach its chip gets no data
  // and stays busy until it is aborted. Without the bit the data phase goes on, and receive()
  // supplies 0xff if there is no chip.
  if (!reached && mode() == kIndirectRead && (state.communication >> 29 & 1)) state.unanswered = true;
  if (!state.bytes_left) finish(kComplete);
}

// Deselecting ends the command for an SPI chip, so this must follow its last transfer.
void OctalInterface::finish(uint32_t flags) {
  state.running = false;
  state.flags |= flags;
  if (!is_hyperbus() && selected()) selected()->deselect(wires(1, false));
}

void OctalInterface::leave_mapping() {
  if (state.mapped_next && !is_hyperbus() && selected()) selected()->deselect(wires(1, false));
  state.mapped_next.reset();
}

// An interrupted command or mapped read is reported as complete, but an abort while idle sets no
// flag. Bytes collected for an unfinished write are not sent. The flag must be set before
// leave_mapping(), which clears the mark that it depends on.
void OctalInterface::abort() {
  if (state.running) finish(kComplete);
  if (state.mapped_next) state.flags |= kComplete;
  leave_mapping();
}

void OctalInterface::push(uint32_t value, unsigned width) {
  if (!state.running || mode() != kIndirectWrite || !state.bytes_left) return;
  // The lowest byte goes first, and surplus bytes are dropped: with 3 bytes left, the word
  // 0x44332211 adds 11 22 33.
  for (unsigned i = 0; i < width && state.bytes_left; i++, state.bytes_left--)
    state.out.push_back(std::byte(uint8_t(value >> (8 * i))));
  if (state.bytes_left) return;
  if (is_hyperbus()) {
    // With unfit settings the data is lost, yet the command still completes below.
    if (hyperflash_ && hyperbus_settings_fit() && sends_right(true))
      for (size_t i = 0; i + 1 < state.out.size(); i += 2)
        hyperflash_->write(state.address + i, uint16_t(uint8_t(state.out[i]) | uint8_t(state.out[i + 1]) << 8));
  } else if (SpiChip *chip = selected()) {
    uint32_t how = state.communication;
    bool dtr = is_dtr(how, kDataPhase);
    // The bytes 1 2 3 4 leave as 2 1 4 3, which matches the order in which receive() undoes the
    // swap.
    for (size_t i = 0; swaps_bytes() && i + 1 < state.out.size(); i += 2) std::swap(state.out[i], state.out[i + 1]);
    if (sends_right(dtr)) chip->transfer(wires(width_code(how, kDataPhase), dtr), state.out, {});
  }
  finish(kComplete);
}

// With eight lines and both clock edges, some chips transfer the two bytes of each 16-bit word in swapped order.
bool OctalInterface::swaps_bytes() const {
  return (state.device1 >> 24 & 7) == 1 && is_dtr(state.communication, kDataPhase);
}

void OctalInterface::receive(std::span<std::byte> bytes) {
  SpiChip *chip = selected();
  if (!chip) {
    std::ranges::fill(bytes, std::byte(0xff));
    return;
  }
  SpiWires data_wires = wires(width_code(state.communication, kDataPhase), is_dtr(state.communication, kDataPhase));
  if (!swaps_bytes()) return chip->transfer(data_wires, {}, bytes);
  // The chip delivers a pair per clock, so A B C D is returned as B A D C. The first byte of a
  // pair waits in second_byte, even across calls, so single-byte reads see the same order as whole
  // words.
  for (std::byte &byte : bytes) {
    if (state.second_byte) {
      byte = *std::exchange(state.second_byte, std::nullopt);
      continue;
    }
    std::array<std::byte, 2> both;
    chip->transfer(data_wires, {}, both);
    byte = both[1];
    state.second_byte = both[0];
  }
}

// Receives the next bytes of the data phase. They are corrupted if the delay block has wrong settings.
void OctalInterface::fetch(std::span<std::byte> bytes) {
  receive(bytes);
  // The chip has sent its bytes either way, so its position moves on even when they arrive
  // corrupted: 0x00 becomes 0x21 and 0xff becomes 0xdf.
  if (catches_data(is_dtr(state.communication, kDataPhase))) return;
  for (std::byte &byte : bytes) byte = byte << 1 ^ std::byte(0x21);
}

uint32_t OctalInterface::pop(unsigned width) {
  if (!state.running || mode() != kIndirectRead || state.unanswered) return 0;
  std::array<std::byte, 4> bytes{};
  unsigned count = std::min(width, state.bytes_left);
  if (is_hyperbus()) {
    // The bytes already read give the offset: with a length register of 15 and 8 bytes left, it is
    // 16 - 8 = 8. The count may therefore be reduced only after this access.
    hyperflash_->read(state.address + (state.length + 1 - state.bytes_left), std::span(bytes).first(count));
    if (!catches_data(true)) bytes[0] ^= std::byte(0x21);
  } else {
    fetch(std::span(bytes).first(count));
  }
  state.bytes_left -= count;
  if (!state.bytes_left) finish(kComplete);
  uint32_t value = 0;
  for (unsigned i = 0; i < count; i++) value |= uint32_t(bytes[i]) << (8 * i);
  return value;
}

// --- The window ---

std::optional<uint32_t> OctalInterface::read_mapped(uint32_t offset, unsigned width) {
  // OctalWindow turns an empty result into a bus error; this covers offsets beyond the device size
  // too.
  if (!is_enabled() || mode() != kMapped || offset >= uint64_t(2) << (state.device1 >> 16 & 0x1f)) return std::nullopt;
  std::array<std::byte, 4> bytes{};
  std::span wanted = std::span(bytes).first(width);
  if (is_hyperbus()) {
    // For a HyperFlash this only marks the interface as busy, since each load carries its own
    // address.
    state.mapped_next = offset + width;
    if (hyperflash_ && hyperbus_settings_fit() && sends_right(true)) hyperflash_->read(offset, wanted);
    if (!catches_data(true)) bytes[0] ^= std::byte(0x21);
  } else {
    // A load that continues where the last one ended goes on with the open read. Any other offset,
    // or the first load, closes what is open and sends a new command.
    if (state.mapped_next != offset) {
      leave_mapping();
      // Swapped pairs start at even addresses. A load from offset 5 sends address 4 and drops one
      // byte.
      bool odd = swaps_bytes() && offset % 2;
      send_command(offset - odd);
      std::byte before;
      if (odd) fetch(std::span(&before, 1));
    }
    fetch(wanted);
    state.mapped_next = offset + width;
  }
  uint32_t value = 0;
  for (unsigned i = 0; i < width; i++) value |= uint32_t(bytes[i]) << (8 * i);
  return value;
}

uint32_t OctalWindow::read(uint32_t offset, unsigned width) {
  uint32_t steps = syscfg_.setting(Syscfg::kOctalMapping) & Syscfg::kOctalMappingMask;
  // The second interface gets up to four steps of 64 MiB at the end: one step lets it begin at 192
  // MiB, and none leaves the whole window to the first. Its offsets count from its own start.
  uint32_t second = uint32_t(kSize) - std::min<uint32_t>(steps, 4) * (64u << 20);
  bool in_second = offset >= second;
  unsigned piece = std::min(width, 4u);
  auto value = interfaces_[in_second]->read_mapped(in_second ? offset - second : offset, piece);
  if (!value) bus_error(offset, false);
  return value.value_or(0);
}

// --- Registers ---

uint32_t OctalInterface::status() const {
  uint32_t value = state.flags;
  if (state.running && state.bytes_left && !state.unanswered) value |= kFifoReady;
  // An open mapped read counts as busy, so the firmware must abort it before it sets up a command.
  if (state.running || state.mapped_next) value |= kBusy;
  return value;
}

uint32_t OctalInterface::read(uint32_t offset, unsigned width) {
  switch (offset) {
    case kControl: return state.control;
    case kDevice1: return state.device1;
    case kDevice2: return state.device2;
    case kStatus: return status();
    case kLength: return state.length;
    case kAddress: return state.address;
    // This read has a side effect: it takes bytes from the running command and completes it with
    // the last one.
    case kData: return pop(width);
    case kCommunication: return state.communication;
    case kTiming: return state.timing;
    case kInstruction: return state.instruction;
    case kLatency: return state.latency;
    default: return 0;
  }
}

void OctalInterface::write(uint32_t offset, unsigned width, uint32_t value) {
  // The data register comes before the check of the width, as it also accepts bytes and halfwords.
  if (offset == kData) return push(value, width);
  if (width != 4) return violation("its registers must be written as whole words", offset);
  if (offset == kClear) {
    state.flags &= ~value;
    return;
  }
  bool busy = status() & kBusy;
  if (offset == kControl) {
    // A write that aborts may change mode and chip select at once, because the check below is
    // skipped for it.
    if (value & kAbort) abort();
    else if (busy && (value ^ state.control) & (kMode | 1 << 24))
      return violation("changes its mode while busy", offset);
    // The abort must precede the new control value, since selected() and is_hyperbus() must still
    // find the chip that is to be deselected.
    if (!(value & kEnable)) abort();
    state.control = value & ~kAbort;
    return;
  }
  if (busy) return violation("is set up while busy", offset);
  switch (offset) {
    case kDevice1: state.device1 = value; break;
    case kDevice2: state.device2 = value; break;
    case kLength: state.length = value; break;
    case kAddress: state.address = value; break;
    case kCommunication: state.communication = value; break;
    case kTiming: state.timing = value; break;
    case kInstruction: state.instruction = value; break;
    case kLatency: state.latency = value; break;
  }
  written(offset);
}

// A command starts when the last register that it needs is written.
void OctalInterface::written(uint32_t offset) {
  // Length, timing and communication must be set before this register. In mapped mode or while
  // disabled, start() ignores the write, so the same registers can be filled in for mapping.
  bool has_address = width_code(state.communication, kAddressPhase);
  if (offset == (has_address ? kAddress : kInstruction)) start();
}

void OctalInterface::reset(Reset kind) {
  state = {};
  // Other resets clear the registers but don't touch the chips, which keep the state that the
  // firmware left them in.
  if (kind != Reset::kPowerOn) return;
  for (auto &chip : chips_) {
    if (!chip) continue;
    chip->set_powered(false);
    chip->set_powered(true);
  }
  if (hyperflash_) hyperflash_->set_powered(true);
}

// The pointers are saved along with the contents, so restoring also brings back chips that were
// exchanged since. The last entry of `contents` belongs to the HyperFlash, the others to the chip
// selects.
struct SavedOctalInterface {
  OctalInterfaceState registers;
  std::array<std::shared_ptr<SpiChip>, 2> chips;
  std::shared_ptr<HyperFlash> hyperflash;
  std::array<std::any, 3> contents;
};

std::any OctalInterface::save() const {
  SavedOctalInterface saved{state, chips_, hyperflash_, {}};
  for (size_t i = 0; i < chips_.size(); i++)
    if (chips_[i]) saved.contents[i] = chips_[i]->save();
  if (hyperflash_) saved.contents[2] = hyperflash_->save();
  return saved;
}

void OctalInterface::restore(const std::any &from) {
  const auto &saved = std::any_cast<const SavedOctalInterface &>(from);
  state = saved.registers;
  chips_ = saved.chips;
  hyperflash_ = saved.hyperflash;
  for (size_t i = 0; i < chips_.size(); i++)
    if (chips_[i]) chips_[i]->restore(saved.contents[i]);
  if (hyperflash_) hyperflash_->restore(saved.contents[2]);
}

void OctalManager::write(uint32_t offset, unsigned width, uint32_t value) {
  if (offset || width != 4) return;
  // One enabled interface is enough to refuse the change, even if the other is off.
  for (const OctalInterface *interface : interfaces_)
    if (interface->is_enabled()) return violation("is changed while " + interface->name + " is enabled", offset);
  // Bits outside the mask are dropped and read as 0.
  state = value & 0x00ff0073;
}

}  // namespace tarn::simboard
