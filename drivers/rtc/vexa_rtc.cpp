// The SoC's real-time clock. Its registers are locked by two keys, and the calendar is stopped while it is being set.
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/rtc/rtc.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Keeps calendar time in BCD registers. Probing enables the bus clock, checks that this processor
// may use the device, and starts the calendar only if it isn't set up yet. Every change of time or
// dividers goes through `change_settings`, which unlocks the registers, stops the calendar,
// applies the change, restarts it and waits for fresh values. Reading needs no unlocking and takes
// the two registers directly.
struct Calendar {
  static constexpr Reg32 tr{0x00}, dr{0x04}, icsr{0x0c}, prer{0x10}, cr{0x18}, security{0x20}, wpr{0x24},
      compartment{0x94};

  // In BCD.
  static constexpr Field seconds{tr, 6, 0}, minutes{tr, 14, 8}, hours{tr, 21, 16};
  static constexpr Field day{dr, 5, 0}, month{dr, 12, 8}, weekday{dr, 15, 13}, year{dr, 23, 16};

  static constexpr Bit inits{icsr, 4}, rsf{icsr, 5}, initf{icsr, 6}, init{icsr, 7};
  static constexpr Field first_divider{prer, 22, 16}, second_divider{prer, 14, 0};
  static constexpr Bit fmt{cr, 6};
  static constexpr Field secure{security, 15, 14};
  static constexpr Bit cid_filtered{compartment, 0};
  static constexpr Field cid{compartment, 6, 4};
};
// `change_settings` writes the two keys in this order to unlock, and kLock to lock again.
constexpr u32 kFirstKey = 0xca, kSecondKey = 0x53, kLock = 0xff;

// The year register holds two decimal digits, so the century is fixed here.
constexpr int kFirstYear = 2000, kLastYear = 2099;
constexpr ulong kTimeoutUs = 100'000;

struct vexa_rtc_priv {
  Mmio regs;
};

// The hardware counts the days of the week from Monday, 1, to Sunday, 7.
constexpr u32 to_weekday(int day) { return day ? day : 7; }
// Sunday, 7, becomes 0; 1 to 6 stay as they are.
constexpr int from_weekday(u32 day) { return day % 7; }

// 59 becomes 5 << 4 | 9 = 0x59, and `from_bcd` turns it back into 5 * 10 + 9. Values above 99
// don't fit in two digits.
constexpr u32 to_bcd(uint value) { return value / 10 << 4 | value % 10; }
constexpr int from_bcd(u32 value) { return (value >> 4) * 10 + (value & 0xf); }

int vexa_rtc_enter_init_mode(Mmio regs) {
  if (regs.get(Calendar::initf)) return 0;
  regs.set(Calendar::init, true);
  return wait_until([&] { return regs.get(Calendar::initf); }, kTimeoutUs) ? 0 : -ETIMEDOUT;
}

int vexa_rtc_wait_sync(Mmio regs) {
  // Cleared first, so that the wait ends with a synchronization that follows the change and not
  // with an older one.
  regs.set(Calendar::rsf, false);
  return wait_until([&] { return regs.get(Calendar::rsf); }, kTimeoutUs) ? 0 : -ETIMEDOUT;
}

// Runs `change` while the calendar is stopped and the registers are unlocked.
template <class Change>
int change_settings(udevice *dev, Change change) {
  Mmio regs = priv<vexa_rtc_priv>(dev)->regs;
  regs.write(Calendar::wpr, kFirstKey);
  regs.write(Calendar::wpr, kSecondKey);
  // Locks the registers on every return, also when the calendar could not be stopped and `change`
  // never ran.
  ScopeExit lock{[&] { regs.write(Calendar::wpr, kLock); }};
  if (int error = vexa_rtc_enter_init_mode(regs)) return error;
  change(regs);
  // Lets the calendar run again from the new values.
  regs.set(Calendar::init, false);
  return vexa_rtc_wait_sync(regs);
}

int vexa_rtc_set_time(udevice *dev, u32 time, u32 date) {
  // `time` and `date` are complete register values, already in BCD.
  return change_settings(dev, [&](Mmio regs) {
    regs.write(Calendar::tr, time);
    regs.write(Calendar::dr, date);
  });
}

int vexa_rtc_get(udevice *dev, rtc_time *time) {
  Mmio regs = priv<vexa_rtc_priv>(dev)->regs;
  // Reading the time freezes the date until the date is read.
  u32 tr = regs.read(Calendar::tr), dr = regs.read(Calendar::dr);
  *time = {
      .tm_sec = from_bcd(Calendar::seconds.in(tr)),
      .tm_min = from_bcd(Calendar::minutes.in(tr)),
      .tm_hour = from_bcd(Calendar::hours.in(tr)),
      .tm_mday = from_bcd(Calendar::day.in(dr)),
      .tm_mon = from_bcd(Calendar::month.in(dr)),
      .tm_year = kFirstYear + from_bcd(Calendar::year.in(dr)),
      .tm_wday = from_weekday(Calendar::weekday.in(dr)),
  };
  return 0;
}

int vexa_rtc_set(udevice *dev, const rtc_time *time) {
  // Outside this range the year would not fit in its two digits. The other fields must already be
  // valid. Unlike in the C library's `tm`, the year is the full number and the month is passed on
  // without an offset.
  if (time->tm_year < kFirstYear || time->tm_year > kLastYear) return -EINVAL;
  return vexa_rtc_set_time(dev,
                           Calendar::seconds(to_bcd(time->tm_sec)) | Calendar::minutes(to_bcd(time->tm_min)) |
                               Calendar::hours(to_bcd(time->tm_hour)),
                           Calendar::day(to_bcd(time->tm_mday)) | Calendar::month(to_bcd(time->tm_mon)) |
                               Calendar::weekday(to_weekday(time->tm_wday)) |
                               Calendar::year(to_bcd(time->tm_year - kFirstYear)));
}

int vexa_rtc_reset(udevice *dev) { return vexa_rtc_set_time(dev, 0, 0); }

// Two dividers derive one tick per second from the clock. The first one is made as large as possible.
struct Prescalers {
  // Both are stored less one, as the register expects: a tick takes (a + 1) * (s + 1) cycles.
  u32 a, s;
};
constexpr Prescalers prescalers_for(ulong rate) {
  constexpr u32 kLargestA = 127, kLargestS = 0x7fff;
  // Searches downwards for a divisor that leaves no remainder. 32768 Hz divides by 128 at once,
  // giving 127 and 255; 1 MHz gets down to 125, giving 124 and 7999.
  u32 a = kLargestA;
  while (a && rate % (a + 1)) a--;
  // The second divider has only 15 bits. A rate of 32771 Hz, a prime, ends with a = 0 and s =
  // 32770, which is too large; falling back to 127 gives s = 255, so a second lasts 32768 cycles
  // instead of 32771.
  if (rate / (a + 1) - 1 > kLargestS) a = kLargestA;
  return {a, u32(rate / (a + 1) - 1)};
}
static_assert(prescalers_for(32768).s == 255 && prescalers_for(1000000).a == 124);

int start_calendar(udevice *dev) {
  clk kernel_clock;
  if (int error = clk_get_by_index(dev, 1, &kernel_clock)) return error;
  ScopeExit free_clock{[&] { clk_free(&kernel_clock); }};
  if (int error = clk_enable(&kernel_clock)) return error;
  // On an early return the guards run in reverse: the clock is disabled, then freed.
  ScopeExit disable_clock{[&] { clk_disable(&kernel_clock); }};
  ulong rate = clk_get_rate(&kernel_clock);
  if (clk_rate_is_error(rate)) return int(rate);
  // A rate of 0 would make the subtraction in `prescalers_for` wrap around.
  if (!rate) return -EINVAL;

  Prescalers prescalers = prescalers_for(rate);
  int error = change_settings(dev, [&](Mmio regs) {
    regs.write(Calendar::prer, Calendar::first_divider(prescalers.a) | Calendar::second_divider(prescalers.s));
    regs.set(Calendar::fmt, false);
  });
  if (error) {
    dev_err(dev, "Can't enter in init mode. Prescaler config failed.\n");
    return error;
  }
  // From here on the calendar depends on this clock, so it must stay enabled after the function
  // returns.
  disable_clock.dismiss();
  free_clock.dismiss();
  return 0;
}

bool belongs_to_others(Mmio regs) {
  // The compartment number only counts while filtering is on; either security bit is enough to
  // refuse.
  return (regs.get(Calendar::cid_filtered) && regs.get(Calendar::cid) != kOurCid) || regs.get(Calendar::secure);
}

int vexa_rtc_probe(udevice *dev) {
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  Mmio regs = priv<vexa_rtc_priv>(dev)->regs = Mmio{base};

  clk bus_clock;
  if (int error = clk_get_by_index(dev, 0, &bus_clock)) return error;
  ScopeExit free_clock{[&] { clk_free(&bus_clock); }};
  if (int error = clk_enable(&bus_clock)) return error;
  ScopeExit disable_clock{[&] { clk_disable(&bus_clock); }};

  bool rif_protected = dev_get_driver_data(dev);
  // Checked before anything is written to the device, and only for the models whose match data is
  // true.
  if (rif_protected && belongs_to_others(regs)) {
    dev_err(dev, "Failed to probe RTC due to RIF configuration\n");
    return -EACCES;
  }
  // A calendar that is already set up keeps its time and dividers.
  if (!regs.get(Calendar::inits))
    if (int error = start_calendar(dev)) return error;
  // After a reset of the board, the time can't be read before two ticks of the clock.
  (void)wait_until([&] { return regs.get(Calendar::rsf); }, kTimeoutUs);
  // Later calls to get and set the time need the bus clock, so it stays on after a successful
  // probe.
  disable_clock.dismiss();
  free_clock.dismiss();
  return 0;
}

// There are no hooks for the battery-backed memory, so `dm_rtc_read` and `dm_rtc_write` return
// -ENOSYS for this device.
constexpr rtc_ops vexa_rtc_ops = {.get = vexa_rtc_get, .set = vexa_rtc_set, .reset = vexa_rtc_reset};

// The data tells whether the firewall protects the device.
constexpr udevice_id vexa_rtc_ids[] = {{"zq,vexor1-rtc", false}, {"zq,vexor25-rtc", true}, {}};

}  // namespace

DRIVER(vexa_rtc) = {
    .name = "rtc-vexa",
    .id = UCLASS_RTC,
    .of_match = vexa_rtc_ids,
    .probe = vexa_rtc_probe,
    .priv_auto = sizeof(vexa_rtc_priv),
    .ops = &vexa_rtc_ops,
};

}  // namespace tarn
