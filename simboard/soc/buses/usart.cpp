// See usart.h.
#include "simboard/soc/buses/usart.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace tarn::simboard {

namespace {

enum Register : uint32_t {
  kCr1 = 0x00,
  kControl2 = 0x04,
  kControl3 = 0x08,
  kBrr = 0x0c,
  kGuardTime = 0x10,
  kReceiverTimeout = 0x14,
  kIsr = 0x1c,
  kIcr = 0x20,
  kRdr = 0x24,
  kTdr = 0x28,
  kPrescaler = 0x2c,
};

constexpr uint32_t kEnable = 1 << 0, kReceiverEnable = 1 << 2, kTransmitterEnable = 1 << 3, kOversampling8 = 1 << 15;
constexpr uint32_t kNineBits = 1 << 12, kParityBit = 1 << 10, kOddParity = 1 << 9;
constexpr uint32_t kFifoEnable = 1u << 29;
// Word length, parity, oversampling and the FIFO can only be chosen while the port is off.
constexpr uint32_t kFixedWhileEnabled = 1u << 9 | 1u << 10 | 1u << 12 | 1u << 15 | 1u << 28 | kFifoEnable;

constexpr uint32_t kReceiveNotEmpty = 1 << 5, kTransmissionComplete = 1 << 6, kTransmitEmpty = 1 << 7;
constexpr uint32_t kTransmitterReady = 1 << 21, kReceiverReady = 1 << 22, kTransmitFifoEmpty = 1 << 23;
constexpr uint32_t kErrors = 0xf;

}  // namespace

uint32_t Usart::baud_rate() const {
  if (state.cr1 & kOversampling8) {
    uint32_t divisor = (state.brr & 0xfff0) | (state.brr & 7) << 1;
    return divisor ? 2 * kernel_clock_ / divisor : 0;
  }
  return state.brr ? kernel_clock_ / state.brr : 0;
}

bool Usart::has_even_parity() const {
  return (state.cr1 & (kNineBits | kParityBit | kOddParity)) == (kNineBits | kParityBit);
}

void Usart::stop_sending() {
  if (is_sending()) violation("the transmitter is switched off or reset before it has sent everything");
}

uint32_t Usart::status() {
  uint32_t value = state.errors | kTransmitEmpty;
  if (!is_sending()) value |= kTransmissionComplete;
  if (state.cr1 & kFifoEnable) value |= kTransmitFifoEmpty;
  if (!(state.cr1 & kEnable)) return value;
  if (state.cr1 & kTransmitterEnable) value |= kTransmitterReady;
  if (!(state.cr1 & kReceiverEnable)) return value;
  value |= kReceiverReady;
  // Bytes take time on the line: a firmware that empties the receiver in one go finds it empty after each byte.
  if (std::exchange(state.between_bytes, false)) return value;
  note_look();
  if (peer_ && peer_->has_byte()) {
    state.waiting = false;
    state.last_look = clock_.now();
    state.errors |= state.error_on_next_byte;
    state.error_on_next_byte = 0;
    return value | state.errors | kReceiveNotEmpty;
  }
  clock_.firmware_waits(Clock::LookFor::kInput);
  state.last_look = clock_.now();
  return value;
}

// The firmware is waiting for input if it does hardly anything else between its checks for a character. It isn't if
// there is always something between them (a computation, or a delay that a key ends). A single interruption, such as by
// a periodic function, is only left out of the waiting time.
void Usart::note_look() {
  constexpr Nanoseconds kHardlyAnything = 20 * kMicrosecond;
  Nanoseconds pause = clock_.now() - state.last_look;
  state.interruptions = pause > kHardlyAnything ? state.interruptions + 1 : 0;
  const bool busy = has_other_work && has_other_work();
  state.long_pauses = pause >= kMillisecond && !busy ? state.long_pauses + 1 : 0;
  if (!state.waiting || state.interruptions > 1 || busy) {
    state.waiting = true;
    state.waiting_since = clock_.now();
  } else if (state.interruptions) {
    state.waiting_since += pause;
  }
}

uint32_t Usart::read(uint32_t offset, unsigned) {
  switch (offset) {
    case kCr1: return state.cr1;
    case kControl2: return state.control2;
    case kControl3: return state.control3;
    case kBrr: return state.brr;
    case kGuardTime: return state.guard_time;
    case kReceiverTimeout: return state.receiver_timeout;
    case kIsr: return status();
    case kRdr:
      if (enabled() && peer_ && peer_->has_byte()) {
        state.last_received = peer_->take_byte();
        state.between_bytes = true;
        clock_.end_of_wait();
      }
      // The parity bit, if there is one, comes with the byte.
      if (!(state.cr1 & kNineBits) || !(state.cr1 & kParityBit)) return state.last_received;
      {
        unsigned parity = (unsigned(std::popcount(state.last_received)) ^ (state.cr1 & kOddParity ? 1 : 0)) & 1;
        return state.last_received | parity << 8;
      }
    case kPrescaler: return state.prescaler;
    default: return 0;
  }
}

void Usart::write(uint32_t offset, unsigned, uint32_t value) {
  bool was_enabled = enabled();
  switch (offset) {
    case kCr1:
      if (was_enabled) value = (value & ~kFixedWhileEnabled) | (state.cr1 & kFixedWhileEnabled);
      if (state.cr1 & ~value & (kEnable | kTransmitterEnable)) stop_sending();
      state.cr1 = value;
      if (!(value & kEnable)) state.errors = 0;
      break;
    case kControl2: state.control2 = value; break;
    case kControl3: state.control3 = value; break;
    case kBrr:
      if (was_enabled) return violation("the divisor is written while the port is on", offset);
      state.brr = value & 0xffff;
      break;
    case kGuardTime: state.guard_time = value; break;
    case kReceiverTimeout: state.receiver_timeout = value; break;
    case kIcr: state.errors &= ~(value & kErrors); break;
    case kTdr:
      if (!was_enabled || !(state.cr1 & kTransmitterEnable))
        return violation("a character is written while the transmitter is off: there is never room for another",
                         offset);
      state.waiting = false;
      clock_.end_of_wait();
      if (uint32_t baud = baud_rate()) {
        // The peer gets the character at once, but the line is busy: with this one and those in the FIFO before it.
        constexpr Nanoseconds kInFifo = 16, kBits = 10;
        Nanoseconds character = kBits * kSecond / baud, now = clock_.now();
        state.sent_at = std::min(std::max(state.sent_at, now), now + kInFifo * character) + character;
      }
      if (peer_) peer_->put_byte(uint8_t(value));
      break;
    case kPrescaler:
      if (was_enabled) return violation("the prescaler is written while the port is on", offset);
      state.prescaler = value & 0xf;
      break;
    default: break;
  }
}

}  // namespace tarn::simboard
