// Elapsed time and delays, on top of the processor's tick counter.
#pragma once

#include "lib/types.h"

namespace tarn {

int timer_init();
// Milliseconds and microseconds since `base`, an earlier result of the same function (0: since power-on).
ulong get_timer(ulong base);
ulong get_timer_us(ulong base);
u64 timer_get_us();
u64 usec_to_tick(ulong microseconds);

// Waits and keeps the watchdog served.
void udelay(ulong microseconds);
inline void mdelay(ulong milliseconds) { udelay(milliseconds * 1000); }
// The bare wait.
void __udelay(ulong microseconds);

// True as soon as `condition` holds, false when it does not within the time.
template <class Condition>
bool wait_until(Condition condition, ulong timeout_microseconds) {
  ulong start = get_timer_us(0);
  while (!condition()) {
    if (get_timer_us(start) > timeout_microseconds) return condition();
  }
  return true;
}

}  // namespace tarn
