// Elapsed time and delays, on top of the processor's tick counter.
#pragma once

#include "arch/arm/cpu/armv8/cpu.h"
#include "lib/types.h"

namespace tarn {

[[nodiscard]] int timer_init();
// Milliseconds and microseconds since `base`, an earlier result of the same function (0: since power-on).
ulong get_timer(ulong base);
ulong get_timer_us(ulong base);
u64 timer_get_us();
u64 usec_to_tick(ulong microseconds);

// Waits, and calls schedule() meanwhile, which services the watchdog.
void udelay(ulong microseconds);
inline void mdelay(ulong milliseconds) { udelay(milliseconds * 1000); }
// Waits without calling schedule().
void __udelay(ulong microseconds);

// Waits until `condition` holds. Returns false if it doesn't within the time.
template <class Condition>
[[nodiscard]] bool wait_until(Condition condition, ulong timeout_microseconds) {
  u64 end = get_ticks() + usec_to_tick(timeout_microseconds);
  while (!condition()) {
    if (get_ticks() > end) return condition();
  }
  return true;
}

}  // namespace tarn
