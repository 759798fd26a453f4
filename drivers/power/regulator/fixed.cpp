// Supplies of one voltage, switched by a GPIO line, by a clock, or not at all.
#include "common/time/timing.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"
#include "regulator_common.h"

namespace tarn {
namespace {

// Serves two drivers: one for supplies with an optional GPIO switch, one for supplies behind a
// clock. Both mark the supply as fixed while they read the device tree, and then fetch their
// switch. The GPIO variant leaves switching and the counting of users to the common functions,
// while the clock variant keeps its own counter. Voltage and current aren't measured but taken
// from the limits in the class's data, so those must be filled in first.
int set_type(udevice *dev) {
  auto *constraints = uclass_plat<dm_regulator_uclass_plat>(dev);
  if (!constraints) return -ENXIO;
  constraints->type = REGULATOR_TYPE_FIXED;
  return 0;
}

int fixed_regulator_of_to_plat(udevice *dev) {
  if (int err = set_type(dev)) return err;
  // Accepts both spellings. If neither exists, the common code finds no line and treats the supply
  // as always on.
  const char *property = dev_read_prop(dev, "gpios") ? "gpios" : "gpio";
  return regulator_common_of_to_plat(dev, plat<regulator_common_plat>(dev), property);
}

// Equal limits are the voltage: 3300000 for both gives 3300000. If both are unspecified they are
// equal too, and the result is -ENODATA.
int fixed_regulator_get_value(udevice *dev) {
  auto *constraints = uclass_plat<dm_regulator_uclass_plat>(dev);
  return constraints->min_uV == constraints->max_uV ? constraints->min_uV : -EINVAL;
}

int fixed_regulator_get_current(udevice *dev) {
  auto *constraints = uclass_plat<dm_regulator_uclass_plat>(dev);
  return constraints->min_uA == constraints->max_uA ? constraints->min_uA : -EINVAL;
}

int fixed_regulator_get_enable(udevice *dev) {
  return regulator_common_get_enable(dev, plat<regulator_common_plat>(dev));
}

int fixed_regulator_set_enable(udevice *dev, bool enable) {
  return regulator_common_set_enable(dev, plat<regulator_common_plat>(dev), enable);
}

// The counter is what fixed_clock_regulator_get_enable goes by; the clock itself isn't asked.
struct fixed_clock_regulator_plat {
  clk enable_clock;
  uint clk_enable_counter;
  uint startup_delay_us, off_on_delay_us;
};

int fixed_clock_regulator_of_to_plat(udevice *dev) {
  if (int err = set_type(dev)) return err;
  auto *own = plat<fixed_clock_regulator_plat>(dev);
  own->startup_delay_us = dev_read_u32_default(dev, "startup-delay-us", 0);
  own->off_on_delay_us = dev_read_u32_default(dev, "off-on-delay-us", 0);
  // Unlike the GPIO line of the other variant, the clock is required: a failed lookup fails the
  // device.
  return clk_get_by_index(dev, 0, &own->enable_clock);
}

int fixed_clock_regulator_get_enable(udevice *dev) {
  return plat<fixed_clock_regulator_plat>(dev)->clk_enable_counter > 0;
}

int fixed_clock_regulator_set_enable(udevice *dev, bool enable) {
  auto *own = plat<fixed_clock_regulator_plat>(dev);
  // Also keeps the unsigned counter from wrapping below 0.
  if (!enable && !own->clk_enable_counter) return -EALREADY;
  // Each enable goes through to the clock, even if the supply is already on, so enables and
  // disables must balance. The counter moves only after the clock call has succeeded.
  if (int err = enable ? clk_enable(&own->enable_clock) : clk_disable(&own->enable_clock)) return err;
  own->clk_enable_counter += enable ? 1 : -1;
  udelay(enable ? own->startup_delay_us : own->off_on_delay_us);
  return 0;
}

constexpr dm_regulator_ops fixed_regulator_ops = {
    .get_value = fixed_regulator_get_value,
    .get_current = fixed_regulator_get_current,
    .get_enable = fixed_regulator_get_enable,
    .set_enable = fixed_regulator_set_enable,
};
// Has no get_value, so the class answers -ENOSYS when asked for the voltage.
constexpr dm_regulator_ops fixed_clock_regulator_ops = {
    .get_enable = fixed_clock_regulator_get_enable,
    .set_enable = fixed_clock_regulator_set_enable,
};

constexpr udevice_id fixed_regulator_ids[] = {{"regulator-fixed"}, {}};
constexpr udevice_id fixed_clock_regulator_ids[] = {{"regulator-fixed-clock"}, {}};

}  // namespace

DRIVER(regulator_fixed) = {
    .name = "regulator_fixed",
    .id = UCLASS_REGULATOR,
    .of_match = fixed_regulator_ids,
    .of_to_plat = fixed_regulator_of_to_plat,
    .plat_auto = sizeof(regulator_common_plat),
    .ops = &fixed_regulator_ops,
};

DRIVER(regulator_fixed_clk) = {
    .name = "regulator_fixed_clk",
    .id = UCLASS_REGULATOR,
    .of_match = fixed_clock_regulator_ids,
    .of_to_plat = fixed_clock_regulator_of_to_plat,
    .plat_auto = sizeof(fixed_clock_regulator_plat),
    .ops = &fixed_clock_regulator_ops,
};

}  // namespace tarn
