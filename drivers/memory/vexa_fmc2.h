// Functions shared by the two drivers of the memory controller FMC2: one for the external bus, one for NAND chips.
#pragma once

#include "drivers/clk/clk.h"

namespace tarn {

// Enables the first clock of `owner`, the device with the registers, and resets `dev`. Fails if the clock's rate can't
// be used for bus timings.
[[nodiscard]] int vexa_fmc2_start(udevice *owner, udevice *dev, clk *clock);
void vexa_fmc2_stop(clk *clock);

// In picoseconds; 0 if the clock's rate is unknown or too low.
u32 vexa_fmc2_clock_period(clk *clock);

}  // namespace tarn
