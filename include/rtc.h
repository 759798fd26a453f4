// Real-time clocks: calendar time and a few bytes of battery-backed memory.
#pragma once

#include "types.h"

namespace tarn {

struct udevice;

struct rtc_time {
  int tm_sec, tm_min, tm_hour;
  int tm_mday;  // 1 to 31
  int tm_mon;   // 1 to 12
  int tm_year;  // the full year
  int tm_wday;  // 0 is Sunday
  int tm_yday, tm_isdst;
};

struct rtc_ops {
  int (*get)(udevice *dev, rtc_time *time);
  int (*set)(udevice *dev, const rtc_time *time);
  int (*reset)(udevice *dev);
  int (*read)(udevice *dev, uint reg, u8 *buf, uint len);
  int (*write)(udevice *dev, uint reg, const u8 *buf, uint len);
  int (*read8)(udevice *dev, uint reg);
  int (*write8)(udevice *dev, uint reg, int val);
};

int dm_rtc_get(udevice *dev, rtc_time *time);
int dm_rtc_set(udevice *dev, const rtc_time *time);
int dm_rtc_reset(udevice *dev);
int dm_rtc_read(udevice *dev, uint reg, void *buf, uint len);
int dm_rtc_write(udevice *dev, uint reg, const void *buf, uint len);

}  // namespace tarn
