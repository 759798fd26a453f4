// The watchdog class. A started watchdog is serviced by a periodic function, so every loop that calls schedule() keeps
// the board running, and one that hangs does not.
#include <algorithm>

#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/watchdog/watchdog.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct wdt_priv {
  u32 timeout;         // seconds
  ulong reset_period;  // milliseconds between services
  bool running;
  bool autostart;
};

int wdt_pre_probe(udevice *dev) {
  constexpr u32 kDefaultTimeout = 60, kDefaultMargin = 4000;
  *uclass_priv<wdt_priv>(dev) = {
      .timeout = dev_read_u32_default(dev, "timeout-sec", kDefaultTimeout),
      .reset_period = dev_read_u32_default(dev, "hw_margin_ms", kDefaultMargin) / 4,
      .autostart = !dev_read_bool(dev, "q-tarn,noautostart") && dev_read_bool(dev, "q-tarn,autostart"),
  };
  return 0;
}

void wdt_cyclic(void *ctx) {
  auto dev = static_cast<udevice *>(ctx);
  if (device_active(dev) && uclass_priv<wdt_priv>(dev)->running) (void)wdt_reset(dev);  // retried in the next period
}

}  // namespace

void wdt_set_force_autostart(udevice *dev) { uclass_priv<wdt_priv>(dev)->autostart = true; }

int wdt_start(udevice *dev, u64 timeout_ms, ulong flags) {
  auto ops = driver_ops<wdt_ops>(dev);
  if (!ops->start) return -ENOSYS;
  if (int error = ops->start(dev, timeout_ms, flags)) return error;
  auto data = uclass_priv<wdt_priv>(dev);
  data->running = true;
  // A short time-out needs more frequent service than the default.
  data->reset_period = std::min<ulong>(data->reset_period, std::max<u64>(timeout_ms, 1000) / 2);
  if (!cyclic_register(wdt_cyclic, data->reset_period * 1000, dev->name, dev)) {
    printf("cyclic_register for %s failed\n", dev->name);
    return -ENODEV;
  }
  char period[16];
  snprintf(period, sizeof(period), "every %ldms", data->reset_period);
  printf("WDT:   Started %s with servicing %s (%ds timeout)\n", dev->name, period, data->timeout);
  return 0;
}

int wdt_reset(udevice *dev) {
  auto ops = driver_ops<wdt_ops>(dev);
  return ops->reset ? ops->reset(dev) : -ENOSYS;
}

int initr_watchdog() {
  for (udevice &dev : probed_devices(UCLASS_WDT)) {
    auto data = uclass_priv<wdt_priv>(&dev);
    if (!data->autostart) printf("WDT:   Not starting %s\n", dev.name);
    else if (wdt_start(&dev, u64{data->timeout} * 1000, 0)) printf("WDT:   Failed to start %s\n", dev.name);
  }
  return 0;
}

UCLASS_DRIVER(wdt) = {
    .name = "watchdog",
    .id = UCLASS_WDT,
    .pre_probe = wdt_pre_probe,
    .per_device_auto = sizeof(wdt_priv),
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
