// The class of real-time clocks.
#include "drivers/core/device.h"
#include "drivers/rtc/rtc.h"
#include "lib/error_codes.h"

namespace tarn {

// Forwards each call to the driver's hook and answers -ENOSYS when it is missing. Memory access
// prefers the block hooks and otherwise goes byte by byte through `read8` and `write8`, at
// consecutive register numbers.
int dm_rtc_get(udevice *dev, rtc_time *time) {
  auto ops = driver_ops<rtc_ops>(dev);
  return ops->get ? ops->get(dev, time) : -ENOSYS;
}

int dm_rtc_set(udevice *dev, const rtc_time *time) {
  auto ops = driver_ops<rtc_ops>(dev);
  return ops->set ? ops->set(dev, time) : -ENOSYS;
}

int dm_rtc_reset(udevice *dev) {
  auto ops = driver_ops<rtc_ops>(dev);
  return ops->reset ? ops->reset(dev) : -ENOSYS;
}

int dm_rtc_read(udevice *dev, uint reg, void *buf, uint len) {
  auto ops = driver_ops<rtc_ops>(dev);
  u8 *bytes = static_cast<u8 *>(buf);
  if (ops->read) return ops->read(dev, reg, bytes, len);
  if (!ops->read8) return -ENOSYS;
  for (uint i = 0; i < len; i++) {
    int value = ops->read8(dev, reg + i);
    // Stops at the first error; bytes already read stay in the caller's buffer.
    if (value < 0) return value;
    bytes[i] = value;
  }
  return 0;
}

int dm_rtc_write(udevice *dev, uint reg, const void *buf, uint len) {
  auto ops = driver_ops<rtc_ops>(dev);
  const u8 *bytes = static_cast<const u8 *>(buf);
  if (ops->write) return ops->write(dev, reg, bytes, len);
  if (!ops->write8) return -ENOSYS;
  for (uint i = 0; i < len; i++) {
    // Only negative results are errors. Bytes written before a failure are not undone.
    if (int result = ops->write8(dev, reg + i, bytes[i]); result < 0) return result;
  }
  return 0;
}

UCLASS_DRIVER(rtc) = {
    .name = "rtc",
    .id = UCLASS_RTC,
    .post_bind = dm_scan_fdt_dev,
    .flags = UCF_SEQ_ALIAS,
};

}  // namespace tarn
