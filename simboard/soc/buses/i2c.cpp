// See i2c.h.
#include "simboard/soc/buses/i2c.h"

#include <utility>

namespace tarn::simboard {

namespace {

using Phase = I2cState::Phase;

// Models the controller as a state machine whose phases either last a number of bit times or hold
// the clock until the firmware acts. Nothing runs in the background: each register access first
// calls advance(), which ends a phase whose time is up. From there addressed() and byte_done()
// talk to the selected chip, and next_byte() picks the next phase from the count and the control
// register. Status bits that follow from the phase are computed on reading; only events such as a
// refusal or a stop are kept as flags.
enum Register : uint32_t {
  kCr1 = 0x00,
  kCr2 = 0x04,
  kOar1 = 0x08,
  kOar2 = 0x0c,
  kTimingr = 0x10,
  kTimeoutr = 0x14,
  kIsr = 0x18,
  kIcr = 0x1c,
  kPecr = 0x20,
  kRxdr = 0x24,
  kTxdr = 0x28,
};

constexpr uint32_t kAnalogFilterOff = 1 << 12, kDigitalFilter = 0xf << 8;
constexpr uint32_t kRead = 1 << 10, kTenBit = 1 << 11, kStart = 1 << 13, kStop = 1 << 14, kReload = 1 << 24,
                   kAutoEnd = 1 << 25, kCount = 0xff << 16;
constexpr uint32_t kTransmitEmpty = 1 << 0, kTransmitWanted = 1 << 1, kReceived = 1 << 2, kRefused = 1 << 4,
                   kStopSeen = 1 << 5, kCompleteFlag = 1 << 6, kReloadWanted = 1 << 7, kBusy = 1 << 15;
// Includes kRefused, kStopSeen and both disturbances. Bits that follow from the phase are not
// stored, so the firmware can't clear them.
constexpr uint32_t kClearable = 0x3f38;

}  // namespace

// The fields of the timing register hold one less than their value. For example, 0x10001f1f gives
// 2 * (32 + 32) + 4 = 132 ticks without a digital filter; at 64 MHz that is 2062 ns, or 2162 ns
// with the analog filter.
Nanoseconds I2c::bit_time() const {
  uint32_t timing = state.timingr;
  uint64_t tick = (timing >> 28) + 1;
  uint64_t low = (timing & 0xff) + 1, high = (timing >> 8 & 0xff) + 1;
  uint32_t filter = state.cr1 >> 8 & 0xf;
  // Both edges are recognised only after the filters and two or three ticks of the kernel clock.
  uint64_t ticks = tick * (low + high) + 2 * (filter + 2);
  Nanoseconds analog_filter = state.cr1 & kAnalogFilterOff ? 0 : 2 * 50;
  return ticks * kSecond / kernel_clock_ + analog_filter;
}

// A requested stretch is used up by whichever timed phase begins next.
void I2c::begin(Phase phase, int bits) {
  state.phase = phase;
  state.phase_ends = clock_.now() + bits * bit_time() + std::exchange(state.stretch, 0);
}

// From kComplete this is a repeated start: the bus was not released in between. In other phases a
// transfer is under way and the request does nothing here.
void I2c::start() {
  if (state.phase != Phase::kIdle && state.phase != Phase::kComplete) return;
  state.bytes_left = (state.cr2 & kCount) >> 16;
  // The start condition takes one bit, and each address byte nine with its acknowledgement: 1 + 9,
  // or 1 + 18 for a 10-bit address.
  begin(Phase::kAddressing, state.cr2 & kTenBit ? 19 : 10);
}

void I2c::stop() { begin(Phase::kStopping, 1); }

void I2c::refused() {
  state.flags |= kRefused;
  stop();
}

void I2c::addressed() {
  state.cr2 &= ~kStart;
  bool ten_bit = state.cr2 & kTenBit;
  // A 7-bit address sits above bit 0, so 0xa0 in the register addresses chip 0x50.
  uint32_t address = ten_bit ? state.cr2 & 0x3ff : state.cr2 >> 1 & 0x7f;
  for (size_t i = 0; i < chips_.size(); i++) {
    if (chips_[i]->address != address || chips_[i]->ten_bit != ten_bit) continue;
    // A chip that is busy or otherwise declines counts as absent. `selected` then keeps its old
    // value, so after a repeated start the earlier chip still gets its stop.
    if (!chips_[i]->select(state.cr2 & kRead)) break;
    state.selected = int(i);
    return next_byte();
  }
  refused();
}

// Continues after the address or a byte: with the next byte or, at the end of the count, as the control register says.
void I2c::next_byte() {
  // This comes before the count, so a stop requested in the middle of a byte ends the transfer
  // after it, even if more bytes were announced.
  if (state.cr2 & kStop) return stop();
  if (state.bytes_left) {
    if (state.cr2 & kRead) {
      begin(Phase::kReceiving, 9);
    } else if (state.waiting >= 0) {
      // The next byte was written in time, so the bus goes on without holding the clock.
      state.sending = uint8_t(std::exchange(state.waiting, -1));
      begin(Phase::kSending, 9);
    } else {
      state.phase = Phase::kWantsData;
    }
  } else if (state.cr2 & kReload) {
    state.phase = Phase::kWantsReload;
  } else if (state.cr2 & kAutoEnd) {
    stop();
  } else {
    state.phase = Phase::kComplete;
  }
}

void I2c::byte_done() {
  // The transfer breaks off without a stop condition: the byte doesn't reach the chip, and
  // kStopSeen is not set.
  if (uint32_t disturbance = std::exchange(state.disturbance, 0)) {
    state.flags |= disturbance;
    state.cr2 &= ~(kStart | kStop);
    state.phase = Phase::kIdle;
    chips_[state.selected]->stop();
    return;
  }
  state.bytes_left--;
  if (state.phase == Phase::kReceiving) {
    state.received = chips_[state.selected]->read();
    state.phase = Phase::kHasData;
  } else if (chips_[state.selected]->write(state.sending)) {
    next_byte();
  } else {
    refused();
  }
}

// Ends at most one phase per call. The next one is timed from now and not from the end of the
// last, so a firmware that polls late slows the bus down.
void I2c::advance() {
  if (clock_.now() < state.phase_ends) return;
  switch (state.phase) {
    case Phase::kAddressing: clock_.end_of_wait(); return addressed();
    case Phase::kSending:
    case Phase::kReceiving: clock_.end_of_wait(); return byte_done();
    case Phase::kStopping:
      if (int chip = std::exchange(state.selected, -1); chip >= 0) chips_[chip]->stop();
      state.phase = Phase::kIdle;
      state.flags |= kStopSeen;
      state.cr2 &= ~(kStart | kStop);
      return;
    default: return;
  }
}

uint32_t I2c::read(uint32_t offset, unsigned) {
  advance();
  switch (offset) {
    case kCr1: return state.cr1;
    case kCr2: return state.cr2;
    case kOar1: return state.oar1;
    case kOar2: return state.oar2;
    case kTimingr: return state.timingr;
    case kTimeoutr: return state.timeoutr;
    case kIsr: {
      uint32_t value = state.flags;
      // The byte being sent is still counted in bytes_left. With 2 left, one more can be queued;
      // with 1 left, the current byte is the last and none is asked for.
      bool wants_data = state.phase == Phase::kWantsData || takes_next();
      if (wants_data) value |= kTransmitWanted;
      if (wants_data || state.phase == Phase::kIdle) value |= kTransmitEmpty;
      if (state.phase == Phase::kHasData) value |= kReceived;
      if (state.phase == Phase::kComplete) value |= kCompleteFlag;
      if (state.phase == Phase::kWantsReload) value |= kReloadWanted;
      if (enabled() && (state.phase != Phase::kIdle || state.line_stuck)) value |= kBusy;
      return value;
    }
    case kRxdr:
      // Taking the byte releases the clock. next_byte() only begins the next phase, so the byte
      // returned below is still the old one.
      if (state.phase == Phase::kHasData) next_byte();
      return state.received;
    default: return 0;
  }
}

void I2c::write_control2(uint32_t value) {
  // The firmware can only set the start and stop bits; the controller clears them.
  state.cr2 = value | (state.cr2 & (kStart | kStop));
  if (!enabled()) {
    state.cr2 &= ~(kStart | kStop);
    return;
  }
  // The new control value must be stored already, since next_byte() reads it. A transfer of 300
  // bytes sends 255 with kReload and then continues here with a count of 45.
  if (state.phase == Phase::kWantsReload && (value & kCount)) {
    state.bytes_left = (value & kCount) >> 16;
    next_byte();
  }
  if (value & kStart) start();
  bool clock_is_held = state.phase == Phase::kWantsData || state.phase == Phase::kHasData ||
                       state.phase == Phase::kWantsReload || state.phase == Phase::kComplete;
  // While a phase is being timed, the stop bit stays set instead, and next_byte() acts on it when
  // the address or byte is through.
  if (value & kStop && clock_is_held) stop();
  if (state.phase == Phase::kIdle) state.cr2 &= ~kStop;  // there is nothing to stop
}

void I2c::write(uint32_t offset, unsigned, uint32_t value) {
  advance();
  switch (offset) {
    case kCr1:
      // A write that also switches the controller off may change the filters.
      if (enabled() && (value & 1) && ((value ^ state.cr1) & (kAnalogFilterOff | kDigitalFilter))) {
        violation("the filters can only be changed while the controller is off");
        value = (value & ~(kAnalogFilterOff | kDigitalFilter)) | (state.cr1 & (kAnalogFilterOff | kDigitalFilter));
      }
      state.cr1 = value;
      if (enabled()) break;
      // Switching off abandons the transfer and clears the flags, but the timing and the own
      // addresses remain.
      state.waiting = -1;
      state.phase = Phase::kIdle;
      state.selected = -1;
      state.flags = 0;
      state.cr2 &= ~(kStart | kStop);
      break;
    case kCr2: write_control2(value); break;
    case kOar1: state.oar1 = value; break;
    case kOar2: state.oar2 = value; break;
    case kTimingr:
      if (enabled()) violation("the timing can only be changed while the controller is off");
      else state.timingr = value;
      break;
    case kTimeoutr: state.timeoutr = value; break;
    case kIsr:
      // Writing 1 to this bit discards the byte that is queued but not yet being sent.
      if (value & kTransmitEmpty) state.waiting = -1;
      break;
    case kIcr: state.flags &= ~(value & kClearable); break;
    case kTxdr:
      // The two cases exclude each other: a byte is queued during kSending, or sent at once in
      // kWantsData. In any other phase it is dropped.
      if (takes_next()) state.waiting = uint8_t(value);
      if (state.phase != Phase::kWantsData) break;
      state.sending = uint8_t(value);
      begin(Phase::kSending, 9);
      break;
    default: break;
  }
}

void I2c::reset(Reset) {
  bool stuck = state.line_stuck;  // the chips are not reset with the processor
  state = {};
  state.line_stuck = stuck;
}

std::any I2c::save() const {
  std::vector<std::any> chips;
  for (auto &chip : chips_) chips.push_back(chip->save());
  return std::pair{state, chips};
}

void I2c::restore(const std::any &saved) {
  // The type must be exactly the pair that save() builds, or the cast throws. The chips are
  // matched by position, so the same ones must be connected in the same order.
  auto &[own, chips] = std::any_cast<const std::pair<I2cState, std::vector<std::any>> &>(saved);
  state = own;
  for (size_t i = 0; i < chips.size(); i++) chips_.at(i)->restore(chips[i]);
}

}  // namespace tarn::simboard
