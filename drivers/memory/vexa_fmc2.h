// What the drivers of the memory controller FMC2 share: one for the external bus, one for NAND chips.
#pragma once

#include "drivers/clk/clk.h"

namespace tarn {

// Enables the first clock of `owner`, which has the registers, and resets `dev`. A clock that bus timings cannot be
// counted in is refused.
[[nodiscard]] int vexa_fmc2_start(udevice *owner, udevice *dev, clk *clock);
void vexa_fmc2_stop(clk *clock);

// In picoseconds; 0 when it is not known any more.
u32 vexa_fmc2_clock_period(clk *clock);

}  // namespace tarn
