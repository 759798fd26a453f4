// Real-time clocks: calendar time and a few bytes of battery-backed memory.
#pragma once

#include "lib/calendar.h"
#include "lib/types.h"

namespace tarn {

// Callers use the `dm_rtc_` functions, which forward to the `rtc_ops` of the device's driver.
// Hooks may be left null.
struct udevice;

struct rtc_ops {
  int (*get)(udevice *dev, rtc_time *time);
  int (*set)(udevice *dev, const rtc_time *time);
  int (*reset)(udevice *dev);
  int (*read)(udevice *dev, uint reg, u8 *buf, uint len);
  int (*write)(udevice *dev, uint reg, const u8 *buf, uint len);
  // Returns the byte, or a negative error. Used for `dm_rtc_read` when there is no `read` hook.
  int (*read8)(udevice *dev, uint reg);
  int (*write8)(udevice *dev, uint reg, int val);
};

[[nodiscard]] int dm_rtc_get(udevice *dev, rtc_time *time);
[[nodiscard]] int dm_rtc_set(udevice *dev, const rtc_time *time);
[[nodiscard]] int dm_rtc_reset(udevice *dev);
[[nodiscard]] int dm_rtc_read(udevice *dev, uint reg, void *buf, uint len);
[[nodiscard]] int dm_rtc_write(udevice *dev, uint reg, const void *buf, uint len);

}  // namespace tarn
