/*
 * Starts and stops the memory controller for its drivers: the clock is taken, enabled and checked
 * for a usable period before the reset is pulsed, and a failure gives the clock back.
 */
#include "drivers/memory/vexa_fmc2.h"

#include "common/time/timing.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"

namespace tarn {

int vexa_fmc2_start(udevice *owner, udevice *dev, clk *clock) {
  if (int error = clk_get_by_index(owner, 0, clock)) return error;
  if (int error = clk_enable(clock)) {
    clk_free(clock);
    return error;
  }
  if (!vexa_fmc2_clock_period(clock)) {
    vexa_fmc2_stop(clock);
    return -EINVAL;
  }
  // The reset line is optional: if it can't be obtained, the step is skipped.
  if (reset_ctl line{}; !reset_get_by_index(dev, 0, &line)) {
    if (int error = reset_pulse(&line)) {
      vexa_fmc2_stop(clock);
      return error;
    }
  }
  return 0;
}

void vexa_fmc2_stop(clk *clock) {
  clk_disable(clock);
  clk_free(clock);
}

u32 vexa_fmc2_clock_period(clk *clock) {
  ulong rate = clk_get_rate(clock);
  if (clk_rate_is_error(rate) || rate < 1000) return 0;
  // 200 MHz gives 1'000'000'000 / 200'000 = 5000 ps. Rates below 1000 would make the divisor 0.
  return u32(1'000'000'000 / (rate / 1000));
}

}  // namespace tarn
