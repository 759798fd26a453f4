// Hardware watchdogs. A started one is served by schedule(), so whoever works for long must call that.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct wdt_ops {
  int (*start)(udevice *dev, u64 timeout_ms, ulong flags);
  int (*stop)(udevice *dev);
  int (*reset)(udevice *dev);  // serves it
  int (*expire_now)(udevice *dev, ulong flags);
};

// Starts the watchdogs that ask for it or already run.
[[nodiscard]] int initr_watchdog();

[[nodiscard]] int wdt_start(udevice *dev, u64 timeout_ms, ulong flags);
[[nodiscard]] int wdt_reset(udevice *dev);
// For a driver that finds its watchdog running: it must be served, whatever the device tree says.
void wdt_set_force_autostart(udevice *dev);

}  // namespace tarn
