// A supply with two voltages, selected by a GPIO line.
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"
#include "regulator_common.h"

namespace tarn {
namespace {

// Takes over the line that selects the voltage, aiming to keep its level, then reads the table of
// voltages and levels, and finally sets up the optional enable line through the common functions.
// From then on, reading the voltage means looking up the line's level in the table, and setting it
// means finding the voltage there and driving the line to its level. Switching the supply on and
// off concerns only the enable line and its count of users.
struct gpio_regulator_plat {
  regulator_common_plat common;
  gpio_desc gpio;  // chooses the voltage
  int states[2];
  int voltages[2];
};

int read_states(udevice *dev, gpio_regulator_plat *own) {
  int size = dev_read_size(dev, "states");
  if (size < 0) return size;
  u32 cells[4]{};
  int count = size / int(sizeof *cells);
  // One pair or two are accepted. Three cells are refused, and cells after the fourth are ignored.
  if (count != 2 && count < 4) return -EINVAL;
  if (count > 4) count = 4;
  if (int err = dev_read_u32_array(dev, "states", cells, count)) return err;
  for (int i = 0; i < count / 2; ++i) {
    // The voltage comes first in a pair: the cells 1800000 1 3300000 0 mean 1.8 V at level 1 and
    // 3.3 V at level 0.
    own->voltages[i] = int(cells[2 * i]);
    own->states[i] = int(cells[2 * i + 1]);
  }
  return 0;
}

// Keeps the line's present level, because chips may already be running at the voltage that it selects. After a reset,
// the line is off: "gpios-states" tells the right level. Without it, a resistor does, which only an input can read.
void request_keeping_level(udevice *dev, gpio_desc *line) {
  // A failure doesn't stop the setup; without a valid line, reading and setting the voltage return
  // -ENOSYS.
  if (gpio_request_by_name(dev, "gpios", 0, line, 0)) return;
  u32 active = dm_gpio_get_value(line) > 0;
  bool off = gpio_get_raw_function(line->dev, int(line->offset), nullptr) == GPIOF_UNUSED;
  // The read returns 0 on success and replaces `active`, so the block runs only if the property is
  // missing.
  if (off && dev_read_u32(dev, "gpios-states", &active)) {
    dm_gpio_set_dir_flags(line, GDF_IN);
    udelay(1);
    active = dm_gpio_get_value(line) > 0;
  }
  // Direction and level go into one call, since an output that got its level later could briefly
  // select the other voltage.
  dm_gpio_set_dir_flags(line, GDF_OUT | (active ? ulong{GDF_OUT_ACTIVE} : 0));
}

int gpio_regulator_of_to_plat(udevice *dev) {
  auto *constraints = uclass_plat<dm_regulator_uclass_plat>(dev);
  if (!constraints) return -ENXIO;
  constraints->type = REGULATOR_TYPE_GPIO;
  auto *own = plat<gpio_regulator_plat>(dev);
  request_keeping_level(dev, &own->gpio);
  if (int err = read_states(dev, own)) return err;
  const char *enable = dev_read_prop(dev, "enable-gpio") ? "enable-gpio" : "enable-gpios";
  return regulator_common_of_to_plat(dev, &own->common, enable);
}

int gpio_regulator_get_value(udevice *dev) {
  auto *own = plat<gpio_regulator_plat>(dev);
  auto *constraints = uclass_plat<dm_regulator_uclass_plat>(dev);
  if (!dm_gpio_is_valid(&own->gpio)) return -ENOSYS;
  if (constraints->max_uV < constraints->min_uV) return -EINVAL;
  int level = dm_gpio_get_value(&own->gpio);
  if (level < 0) return level;
  // The comparison is the index: with states 1 and 0, level 1 gives the first voltage and level 0
  // the second.
  return own->voltages[level != own->states[0]];
}

int gpio_regulator_set_value(udevice *dev, int uV) {
  auto *own = plat<gpio_regulator_plat>(dev);
  if (!dm_gpio_is_valid(&own->gpio)) return -ENOSYS;
  // Only a voltage that is exactly in the table can be set; there is no rounding to the nearest.
  for (int i = 0; i < 2; ++i)
    if (own->voltages[i] == uV) return regulator_set_gpio(dev, &own->gpio, own->states[i]);
  return -EINVAL;
}

int gpio_regulator_get_enable(udevice *dev) {
  return regulator_common_get_enable(dev, &plat<gpio_regulator_plat>(dev)->common);
}

int gpio_regulator_set_enable(udevice *dev, bool enable) {
  return regulator_common_set_enable(dev, &plat<gpio_regulator_plat>(dev)->common, enable);
}

constexpr dm_regulator_ops gpio_regulator_ops = {
    .get_value = gpio_regulator_get_value,
    .set_value = gpio_regulator_set_value,
    .get_enable = gpio_regulator_get_enable,
    .set_enable = gpio_regulator_set_enable,
};
constexpr udevice_id gpio_regulator_ids[] = {{"regulator-gpio"}, {}};

}  // namespace

DRIVER(regulator_gpio) = {
    .name = "gpio regulator",
    .id = UCLASS_REGULATOR,
    .of_match = gpio_regulator_ids,
    .of_to_plat = gpio_regulator_of_to_plat,
    .plat_auto = sizeof(gpio_regulator_plat),
    .ops = &gpio_regulator_ops,
};

}  // namespace tarn
