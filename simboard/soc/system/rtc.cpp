// See rtc.h.
#include "simboard/soc/system/rtc.h"

namespace tarn::simboard {

namespace {

// Keeps a calendar that moves only when it is accessed: read() and write() first call advance(),
// which replays the seconds that have passed since `ticked`. To set it, the firmware writes two
// keys, requests setting through the status register, waits until the calendar stands still,
// writes time, date or prescaler, and withdraws the request, upon which restart() counts from that
// moment. Reads need a synchronised copy, which is lost at a reset and for two ticks after a
// restart.
enum Register : uint32_t {
  kTime = 0x00,
  kDate = 0x04,
  kStatus = 0x0c,
  kPrescaler = 0x10,
  kControl = 0x18,
  kSecurity = 0x20,
  kKey = 0x24,
  kCompartment = 0x94,
};

constexpr uint32_t kInitialised = 1 << 4, kSynchronised = 1 << 5, kStandsStill = 1 << 6, kWantsSetting = 1 << 7;
constexpr uint32_t kTwelveHours = 1 << 6;
// Requests take effect after two ticks of the 32 kHz clock.
constexpr Nanoseconds kTwoTicks = 2 * kSecond / Rtc::kKernelClock + 1;

constexpr Nanoseconds kNever = ~Nanoseconds(0);

uint32_t bcd(unsigned value) { return (value / 10) << 4 | value % 10; }
// `tens` masks off neighbouring fields. The date 0x253231, shifted by 8 for its month, is 0x2532;
// with `tens` 1 the weekday and year drop out and 12 remains.
unsigned from_bcd(uint32_t value, uint32_t tens) { return (value >> 4 & tens) * 10 + (value & 0xf); }

unsigned days_in(unsigned month, unsigned year) {
  if (month == 2) return year % 4 ? 28 : 29;
  return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

void next_day(RtcState::Calendar &now) {
  now.weekday = now.weekday % 7 + 1;
  if (++now.day <= days_in(now.month, now.year)) return;
  now.day = 1;
  if (++now.month <= 12) return;
  now.month = 1;
  now.year = (now.year + 1) % 100;
}

void next_second(RtcState::Calendar &now) {
  if (++now.second < 60) return;
  now.second = 0;
  if (++now.minute < 60) return;
  now.minute = 0;
  if (++now.hour < 24) return;
  now.hour = 0;
  next_day(now);
}

uint32_t time_register(const RtcState::Calendar &now) {
  return bcd(now.hour) << 16 | bcd(now.minute) << 8 | bcd(now.second);
}

uint32_t date_register(const RtcState::Calendar &now) {
  return bcd(now.year) << 16 | now.weekday << 13 | bcd(now.month) << 8 | bcd(now.day);
}

}  // namespace

Nanoseconds Rtc::second_length() const {
  // Both fields hold a divider less one: 0x7f00ff gives 128 * 256 = 32768 kernel ticks for a
  // second.
  uint64_t asynchronous = (state.prescaler >> 16 & 0x7f) + 1, synchronous = (state.prescaler & 0x7fff) + 1;
  return asynchronous * synchronous * kSecond / kKernelClock;
}

void Rtc::advance() {
  if (stands_still()) return;
  // Moves `ticked` by whole seconds and not to the current time, so that the second in progress
  // isn't lost between calls.
  for (Nanoseconds length = second_length(); clock_.now() >= state.ticked + length; state.ticked += length)
    next_second(state.calendar);
}

uint32_t Rtc::status() const {
  uint32_t value = 0;
  // The flag follows the year alone: a date in year 0 leaves it clear.
  if (state.calendar.year) value |= kInitialised;
  if (!state.wants_setting && clock_.now() >= state.synchronised_from) value |= kSynchronised;
  if (stands_still()) value |= kStandsStill;
  if (state.wants_setting) value |= kWantsSetting;
  return value;
}

uint32_t Rtc::read(uint32_t offset, unsigned) {
  advance();
  // The firmware has just switched on the bus clock.
  if (state.synchronised_from == kNever) state.synchronised_from = clock_.now() + kTwoTicks;
  if ((offset == kTime || offset == kDate) && !(status() & kSynchronised))
    violation("the calendar is read before its registers are synchronised", offset);
  switch (offset) {
    case kTime:
      // Both registers must show the same moment.
      if (!state.date_frozen) state.frozen_date = date_register(state.calendar);
      // Later reads of the time keep this date until the date is read. If the time is read at
      // 23:59:59 and the date after midnight, the date is still the old day's.
      state.date_frozen = true;
      return time_register(state.calendar);
    case kDate: {
      uint32_t date = state.date_frozen ? state.frozen_date : date_register(state.calendar);
      state.date_frozen = false;
      return date;
    }
    case kStatus: return status();
    case kPrescaler: return state.prescaler;
    case kControl: return state.control;
    case kSecurity: return state.security;
    case kCompartment: return state.compartment;
    default: return 0;
  }
}

void Rtc::restart() {
  state.wants_setting = false;
  // Without this, advance() would make up for all the time that the calendar stood still.
  state.ticked = clock_.now();
  state.synchronised_from = clock_.now() + kTwoTicks;
}

void Rtc::write(uint32_t offset, unsigned, uint32_t value) {
  advance();
  if (offset == kKey) {
    // The second key counts only if it is the next value written here after the first. Once
    // unlocked, any further write to this register locks the others again.
    bool first = value == 0xca, second = value == 0x53 && state.keys_seen == 1;
    state.keys_seen = first ? 1 : second ? 2 : 0;
    return;
  }
  if (offset == kSecurity || offset == kCompartment) return;  // only the secure firmware writes them
  if (state.keys_seen != 2) return violation("written without the keys");

  RtcState::Calendar &now = state.calendar;
  bool only_while_still = offset == kTime || offset == kDate || offset == kPrescaler ||
                          (offset == kControl && ((value ^ state.control) & kTwelveHours));
  if (only_while_still && !stands_still()) return violation("the calendar runs and cannot be set");
  switch (offset) {
    case kTime:
      now.second = from_bcd(value, 7);
      now.minute = from_bcd(value >> 8, 7);
      now.hour = from_bcd(value >> 16, 3);
      break;
    case kDate:
      now.day = from_bcd(value, 3);
      now.month = from_bcd(value >> 8, 1);
      now.year = from_bcd(value >> 16, 15);
      now.weekday = value >> 13 & 7;
      break;
    case kStatus:
      // A repeated request doesn't begin the two ticks anew.
      if (value & kWantsSetting && !state.wants_setting) {
        state.wants_setting = true;
        state.setting_from = clock_.now() + kTwoTicks;
      } else if (!(value & kWantsSetting) && state.wants_setting) {
        restart();
      }
      // A 0 in this bit drops the synchronisation for two ticks, even if the write was meant for
      // the setting request.
      if (!(value & kSynchronised)) state.synchronised_from = clock_.now() + kTwoTicks;
      break;
    case kPrescaler: state.prescaler = value & 0x7f7fff; break;
    case kControl: state.control = value; break;
    default: break;
  }
}

void Rtc::preset(uint32_t offset, uint32_t value) {
  if (offset == kSecurity) state.security = value;
  if (offset == kCompartment) state.compartment = value;
}

void Rtc::reset(Reset kind) {
  // Only a power-on clears the calendar, its prescaler and a pending setting request; they outlast
  // the other resets, which just lock the registers and drop the readable copy.
  if (kind == Reset::kPowerOn) {
    state = {};
    state.ticked = clock_.now();
  }
  state.keys_seen = 0;
  state.date_frozen = false;
  state.synchronised_from = kNever;  // the copy of the calendar that can be read is lost
}

}  // namespace tarn::simboard
