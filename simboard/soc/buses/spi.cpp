// See spi.h.
#include "simboard/soc/buses/spi.h"

#include <algorithm>
#include <utility>

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

namespace {

// Models the controller with its two FIFOs and the chips behind its chip selects. Bytes go from
// put() into the sending FIFO, through shift_frame() and exchange() to the selected chips, and the
// answers through the receiving FIFO to take(). Frames are shifted lazily: advance() catches up
// with the clock at register accesses that depend on it, while look_at_status() moves the clock
// forward when the firmware merely waits. Chip selects are not part of the controller but GPIO
// lines, whose changes arrive in line_changed().
enum Register : uint32_t {
  kControl1 = 0x00,
  kControl2 = 0x04,
  kConfiguration1 = 0x08,
  kConfiguration2 = 0x0c,
  kStatus = 0x14,
  kClear = 0x18,
  kTransmit = 0x20,
  kReceive = 0x30,
  kI2s = 0x50,
  kHardware = 0x3f0,
};

enum Control1 : uint32_t { kEnable = 1 << 0, kSuspendWhenFull = 1 << 8, kStart = 1 << 9, kSuspend = 1 << 10 };
enum Mode : uint32_t { kFullDuplex, kTransmitOnly, kReceiveOnly, kHalfDuplex };  // bits 17 and 18 of configuration 2
constexpr uint32_t kLowestBitFirst = 1 << 23, kPhase = 1 << 24, kPolarity = 1 << 25, kMaster = 1 << 22;

enum Status : uint32_t {
  kReceivedPacket = 1 << 0,
  kSpaceForPacket = 1 << 1,
  kEnd = 1 << 3,
  kFilled = 1 << 4,
  kOverrun = 1 << 6,
  kSuspended = 1 << 11,
  kIdle = 1 << 12,
  kReceivedWord = 1 << 15,
};
// Covers kEnd, kFilled, kOverrun and kSuspended, which are kept as flags. The other bits are
// worked out by status().
constexpr uint32_t kClearable = 0xff8;

std::byte mirrored(std::byte byte) {
  unsigned value = unsigned(byte), result = 0;
  for (int i = 0; i < 8; i++) result |= (value >> i & 1) << (7 - i);
  return std::byte(uint8_t(result));
}

}  // namespace

// The resistor keeps the line high, and so the chip deselected, until the bank drives it low. The
// order of the calls gives the numbers that connect() takes.
void Spi::add_chip_select(Gpio &bank, unsigned line) {
  bank.add_resistor(line, true);
  places_.push_back({.bank = &bank, .line = line, .chip = {}});
}

void Spi::connect(unsigned chip_select, std::shared_ptr<SpiChip> chip) {
  chip->connect(power_);
  chip->set_powered(true);
  // The pointer is copied as it is now, so the controller must have been given its rules before a
  // chip is connected.
  chip->rules = rules;
  chip->wait_is_over = [this] { clock_.end_of_wait(); };
  places_.at(chip_select).chip = std::move(chip);
}

void Spi::line_changed(const Gpio &bank, unsigned line, bool level) {
  for (Place &place : places_) {
    // Chip selects are active low. A repeated level is ignored, so a chip sees each selection only
    // once; the selection is noted even if the place is empty.
    if (place.bank != &bank || place.line != line || place.selected == !level) continue;
    place.selected = !level;
    if (!place.chip) continue;
    if (level) place.chip->deselect(wires());
    else place.chip->select(wires());
  }
}

// The divider is a power of two from 2 to 256: a field of 2 turns 64 MHz into 8 MHz.
uint32_t Spi::bus_frequency() const { return kernel_clock_ >> ((state.configuration1 >> 28 & 7) + 1); }

bool Spi::running() const { return enabled() && state.control1 & kStart; }

uint32_t Spi::status() const {
  uint32_t value = state.flags, count = state.control2 & 0xffff;
  // A count of 0 means that the transfer has no set length; then there is room as long as the FIFO
  // has some.
  bool all_written = count && state.written >= count;
  if (kFifo - state.sending.size() >= packet() && !all_written) value |= kSpaceForPacket;
  if (state.received.size() >= packet()) value |= kReceivedPacket;
  if (state.received.size() >= 4) value |= kReceivedWord;
  // Bytes beyond whole words: with 6 received, kReceivedWord is set and this field holds 2.
  value |= uint32_t(state.received.size() % 4) << 13;
  if (!running()) value |= kIdle;
  uint32_t left = running() && count ? count - state.shifted : 0;
  return value | left << 16;
}

// The firmware polls the status: if there is nothing for it to do yet, the time until there is something is skipped.
void Spi::look_at_status() {
  advance();
  constexpr uint32_t kWork = kReceivedPacket | kEnd | kOverrun | kSuspended;
  Nanoseconds frame = 8 * kSecond / bus_frequency();
  // One packet of frames per poll is enough to bring kReceivedPacket to an empty FIFO.
  for (uint32_t i = 0; i < packet() && running() && !(status() & kWork); i++) {
    // The firmware could write data now, so it isn't just waiting and no time is skipped. When
    // only receiving, the space means nothing.
    if (status() & kSpaceForPacket && (state.configuration2 >> 17 & 3) != kReceiveOnly) break;
    if (!shift_frame()) break;
    clock_.state.skipped += frame;
    // The frame has been paid for with the skipped time. Otherwise advance() would shift another
    // one for it.
    state.shifted_until = clock_.now();
  }
  clock_.look_at_alarm();
}

void Spi::advance() {
  Nanoseconds frame = 8 * kSecond / bus_frequency();
  while (running() && state.shifted_until + frame <= clock_.now()) {
    state.shifted_until += frame;
    if (!shift_frame()) state.shifted_until = clock_.now();  // the clock pauses: a FIFO is empty or full
  }
}

// Returns false if the transfer must wait, since a FIFO is empty or full.
bool Spi::shift_frame() {
  uint32_t mode = state.configuration2 >> 17 & 3, count = state.control2 & 0xffff;
  bool sends = mode != kReceiveOnly, receives = mode != kTransmitOnly;
  if (sends && state.sending.empty()) return false;
  bool full = receives && state.received.size() >= kFifo;
  // Suspending happens before the exchange, so no byte is lost and the transfer goes on once the
  // FIFO has room. Without this setting the frame is still exchanged, but its answer is dropped
  // and reported as an overrun.
  if (full && state.control1 & kSuspendWhenFull) {
    state.flags |= kSuspended;
    return false;
  }
  std::byte sent{0xff};
  if (sends) {
    sent = state.sending.front();
    state.sending.pop_front();
  }
  std::byte received = exchange(sent);
  if (receives && (full || std::exchange(state.overrun, false))) state.flags |= kOverrun;
  else if (receives) state.received.push_back(received);
  // Clearing the start bit ends running(), and with it the loops in advance() and
  // look_at_status().
  if (++state.shifted == count) {
    state.flags |= kEnd;
    state.control1 &= ~kStart;
  }
  return true;
}

std::byte Spi::exchange(std::byte sent) {
  bool mirror = state.configuration2 & kLowestBitFirst;
  uint32_t mode = state.configuration2 >> 17 & 3;
  // The chips sample at rising edges. Two of the four clock modes don't suit them: all bits arrive shifted by one.
  bool phase = state.configuration2 & kPhase, polarity = state.configuration2 & kPolarity, shifted = phase != polarity;
  // Mirroring gives the order on the wire, and the shift happens on the wire. So sending mirrors
  // first, and receiving undoes the steps in reverse. Shifted, 0x9f reaches the chip as 0x3f.
  if (mirror) sent = mirrored(sent);
  if (shifted) sent = sent << 1 | std::byte(1);
  std::byte received{0xff};
  for (Place &place : places_) {
    if (!place.selected || !place.chip) continue;
    std::byte said{0xff};
    // An empty span tells the chip that nothing is sent, or that nobody listens to its answer.
    place.chip->transfer(wires(), std::span(&sent, mode == kReceiveOnly ? 0 : 1),
                         std::span(&said, mode == kTransmitOnly ? 0 : 1));
    // A 0 from any selected chip wins: 0xf0 and 0x3c together read as 0x30. With no chip selected
    // the line stays at 0xff.
    received &= said;
  }
  if (shifted) received = received >> 1 | std::byte(0x80);
  return mirror ? mirrored(received) : received;
}

uint32_t Spi::read(uint32_t offset, unsigned width) {
  if (offset == kReceive) return take(width);
  switch (offset) {
    // The start bit clears itself at the end of a transfer, so the frames that are due come first.
    case kControl1: advance(); return state.control1;
    case kControl2: return state.control2;
    case kConfiguration1: return state.configuration1;
    case kConfiguration2: return state.configuration2;
    case kStatus: look_at_status(); return status();
    case kI2s: return state.i2s;
    case kHardware: return short_counter_ ? 0 : 0x01000000;
    default: return 0;
  }
}

void Spi::write(uint32_t offset, unsigned width, uint32_t value) {
  if (offset == kTransmit) return put(width, value);
  if (width != 4) return violation("its registers must be written as whole words", offset);
  // Frames that were due before this write must still be shifted with the old settings.
  advance();
  switch (offset) {
    case kControl1: write_control1(value); break;
    case kControl2:
      if (running()) return violation("the number of frames is changed during a transfer", offset);
      state.control2 = value;
      // Apart from switching the controller off or a reset, only this starts a new count of
      // written bytes. A further transfer thus needs this write even if its length is the same.
      state.written = state.shifted = 0;
      break;
    case kConfiguration1: configure(state.configuration1, value); break;
    case kConfiguration2: configure(state.configuration2, value); break;
    case kClear: state.flags &= ~(value & kClearable); break;
    case kI2s: configure(state.i2s, value); break;
    default: break;
  }
}

void Spi::configure(uint32_t &word, uint32_t value) {
  // Writing the value that is already there is allowed.
  if (enabled() && value != word) return violation("its configuration is locked while it is enabled");
  word = value;
}

void Spi::write_control1(uint32_t value) {
  bool was_running = running();
  if (value & kStart && !(value & kEnable)) return violation("a transfer is started while the controller is off");
  if (!(value & kEnable)) {
    // The contents of the FIFOs are lost.
    state.sending.clear();
    state.received.clear();
    state.written = state.shifted = 0;
    state.flags = 0;
  }
  state.control1 = value & ~kSuspend;
  // The suspend bit is a request and is not stored. The FIFOs keep their contents, unlike when the
  // controller is switched off.
  if (value & kSuspend && was_running) {
    state.control1 &= ~kStart;
    state.flags |= kSuspended;
    return;
  }
  if (was_running || !(value & kStart)) return;
  if (!(state.configuration2 & kMaster))
    return violation("a transfer is started although the controller is not set up as master");
  // The field holds the number of bits less one.
  if ((state.configuration1 & 0x1f) != 7) return violation("this model supports only frames of 8 bits");
  if (short_counter_ && (state.control2 & 0xffff) > 1023)
    return violation("this controller transfers at most 1023 frames at a time");
  // `written` is left alone, because the firmware may fill the FIFO before it starts the transfer.
  state.shifted = 0;
  state.shifted_until = clock_.now();
}

void Spi::put(unsigned width, uint32_t value) {
  if (!enabled()) return violation("data is written while the controller is off", kTransmit);
  advance();
  // Frames that are due were shifted just before, which may have made room. This check also keeps
  // the FIFO within kFifo, so the subtraction can't wrap.
  if (width > kFifo - state.sending.size()) return violation("data is written into a full FIFO", kTransmit);
  uint32_t count = state.control2 & 0xffff;
  // The width of each access counts in full: a transfer of 5 bytes takes a word and then a single
  // byte.
  if (count && state.written + width > count) return violation("more data is written than the transfer has", kTransmit);
  // The lowest byte goes first, so 0x44332211 sends 0x11 before the others. take() assembles words
  // in the same order.
  for (unsigned i = 0; i < width; i++) state.sending.push_back(std::byte(uint8_t(value >> 8 * i)));
  state.written += width;
  if (count && state.written == count) state.flags |= kFilled;
}

uint32_t Spi::take(unsigned width) {
  advance();
  // Nothing is taken from the FIFO if it holds less than the whole access.
  if (width > state.received.size()) {
    violation("more data is read than the FIFO holds", kReceive);
    return 0;
  }
  uint32_t value = 0;
  for (unsigned i = 0; i < width; i++) {
    value |= uint32_t(state.received.front()) << 8 * i;
    state.received.pop_front();
  }
  return value;
}

void Spi::reset(Reset kind) {
  state = {};
  // The chips have no reset line: they only notice that they are deselected, or that the power fails.
  for (Place &place : places_) {
    // The GPIO bank doesn't report level changes at its own reset, so the chips have to be
    // deselected here.
    bool selected = std::exchange(place.selected, false);
    if (!place.chip) continue;
    if (selected) place.chip->deselect(wires());
    if (kind == Reset::kPowerOn) place.chip->set_powered(false);
    place.chip->set_powered(true);
  }
}

// The registers with each place's chip, selection and contents. Holding the chip itself lets a
// snapshot bring back one that was exchanged since.
struct SavedSpi {
  struct Chip {
    std::shared_ptr<SpiChip> chip;
    bool selected;
    std::any contents;
  };
  SpiState registers;
  std::vector<Chip> chips;
};

std::any Spi::save() const {
  SavedSpi saved{state, {}};
  for (const Place &place : places_)
    saved.chips.push_back({place.chip, place.selected, place.chip ? place.chip->save() : std::any()});
  return saved;
}

void Spi::restore(const std::any &from) {
  const auto &saved = std::any_cast<const SavedSpi &>(from);
  state = saved.registers;
  for (size_t i = 0; i < saved.chips.size(); i++) {
    auto &[chip, selected, contents] = saved.chips[i];
    // The selection is set without select() or deselect(), since the chip's own contents are
    // restored as well. at() throws if there are fewer places than were saved, so the next line
    // can index directly.
    places_.at(i).selected = selected;
    places_[i].chip = chip;
    if (chip) chip->restore(contents);
  }
}

}  // namespace tarn::simboard
