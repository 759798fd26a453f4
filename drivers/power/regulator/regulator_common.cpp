// See regulator_common.h.
#include "regulator_common.h"

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"

namespace tarn {

// Switches a supply through an optional GPIO line and counts its users. Reading the device tree
// settles the line's polarity, starting level and delays; later, only the first enable and the
// last disable move the line and wait. A supply without a line reads as on and can't be switched
// off.
int regulator_set_gpio(const udevice *dev, gpio_desc *gpio, bool value) {
  int err = dm_gpio_set_value(gpio, value);
  if (err) dev_err(dev, "Can't set regulator : %s gpio to: %d\n", dev->name, value);
  return err;
}

int regulator_common_of_to_plat(udevice *dev, regulator_common_plat *plat, const char *enable_gpio_name) {
  ulong flags = GDF_OUT;
  if (!dev_read_bool(dev, "enable-active-high")) flags |= GDF_ACTIVE_LOW;
  // A supply that must already be on starts out active, so that taking the line doesn't cut it.
  if (dev_read_bool(dev, "regulator-boot-on") || dev_read_bool(dev, "regulator-always-on")) flags |= GDF_OUT_ACTIVE;
  int err = gpio_request_by_name(dev, enable_gpio_name, 0, &plat->gpio, 0);
  // Like Linux, ignore a polarity in the reference to the line.
  if (!err) err = dm_gpio_clrset_flags(&plat->gpio, GDF_ACTIVE_LOW, flags);
  if (err && err != -ENOENT) return err;
  plat->startup_delay_us = dev_read_u32_default(dev, "startup-delay-us", 0);
  plat->off_on_delay_us = dev_read_u32_default(dev, "off-on-delay-us", 0);
  if (!plat->off_on_delay_us) plat->off_on_delay_us = dev_read_u32_default(dev, "q-tarn,off-on-delay-us", 0);
  return 0;
}

int regulator_common_get_enable(const udevice *, regulator_common_plat *plat) {
  return dm_gpio_is_valid(&plat->gpio) ? dm_gpio_get_value(&plat->gpio) : 1;
}

int regulator_common_set_enable(const udevice *dev, regulator_common_plat *plat, bool enable) {
  if (!dm_gpio_is_valid(&plat->gpio)) return enable ? 0 : -ENOSYS;
  // With two users, the enables return 0 and -EALREADY, and the disables -EBUSY and 0. The count
  // changes each time, the line only on the 0 results.
  if (enable && plat->enable_count) {
    ++plat->enable_count;
    return -EALREADY;
  }
  if (!enable && !plat->enable_count) return -EALREADY;
  if (!enable && plat->enable_count > 1) {
    --plat->enable_count;
    return -EBUSY;
  }
  if (int err = regulator_set_gpio(dev, &plat->gpio, enable)) return err;
  udelay(enable ? plat->startup_delay_us : plat->off_on_delay_us);
  // Reached only after the line has moved, so a failed switch leaves the count alone.
  plat->enable_count = enable;
  return 0;
}

}  // namespace tarn
