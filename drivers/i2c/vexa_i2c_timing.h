// The timing of the SoC's I2C controllers: which register values come closest to a bus speed within the limits of the
// I2C-bus specification.
#pragma once

#include "lib/types.h"

namespace tarn {

struct vexa_i2c_setup {
  u32 speed_freq;  // Hz wanted, at most 1 MHz
  u32 clock_src;   // Hz of the kernel clock
  u32 rise_time;   // of the bus, ns
  u32 fall_time;   // of the bus, ns
  u32 dnf_ns;      // width of the digital filter, ns
  bool analog_filter;
};

struct vexa_i2c_timings {
  u8 presc, scldel, sdadel, sclh, scll;
  u8 dnf;  // digital filter in periods of the kernel clock
};

// Returns 0, -EINVAL if the bus's rise or fall time or the filter is out of range for this speed, or -EPERM if no
// register values fit.
[[nodiscard]] int vexa_i2c_compute_timing(const vexa_i2c_setup &setup, vexa_i2c_timings *result);

}  // namespace tarn
