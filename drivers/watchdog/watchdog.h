// Hardware watchdogs. Once started, they are serviced by schedule(), so long-running code must call it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

struct wdt_ops {
  int (*start)(udevice *dev, u64 timeout_ms, ulong flags);
  int (*stop)(udevice *dev);
  int (*reset)(udevice *dev);  // services the watchdog
  int (*expire_now)(udevice *dev, ulong flags);
};

// Takes over the watchdogs that are already running, and starts those that the device tree marks for automatic start.
[[nodiscard]] int initr_watchdog();

[[nodiscard]] int wdt_start(udevice *dev, u64 timeout_ms, ulong flags);
[[nodiscard]] int wdt_reset(udevice *dev);
// For a driver that finds its watchdog running: it must be serviced, whatever the device tree says.
void wdt_set_force_autostart(udevice *dev);

}  // namespace tarn
