// Time from the tick counter. Delays also service the watchdog.
#include "common/time/timing.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/time/cyclic.h"

namespace tarn {

constexpr ulong kLongestWait = 10'000'000;  // microseconds between two calls of schedule()

int timer_init() { return 0; }

ulong get_timer(ulong base) { return get_ticks() * 1000 / get_tbclk() - base; }

ulong get_timer_us(ulong base) { return get_ticks() * 1000 / u32(get_tbclk() / 1000) - base; }

u64 timer_get_us() { return timer_get_boot_us(); }

u64 usec_to_tick(ulong microseconds) { return microseconds * get_tbclk() / 1'000'000; }

void __udelay(ulong microseconds) {
  u64 end = get_ticks() + usec_to_tick(microseconds) + 1;
  while (get_ticks() < end) {
  }
}

void udelay(ulong microseconds) {
  do {
    schedule();
    ulong wait = microseconds < kLongestWait ? microseconds : kLongestWait;
    __udelay(wait);
    microseconds -= wait;
  } while (microseconds);
}

}  // namespace tarn
