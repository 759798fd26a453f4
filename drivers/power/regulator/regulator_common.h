// Functions shared by regulators that are switched by a GPIO line. They count the users of each regulator.
#pragma once

#include "drivers/gpio/gpio.h"

namespace tarn {

struct regulator_common_plat {
  gpio_desc gpio;  // its `dev` is null if the regulator is always on
  uint startup_delay_us, off_on_delay_us;
  uint enable_count;
};

[[nodiscard]] int regulator_common_of_to_plat(udevice *dev, regulator_common_plat *plat, const char *enable_gpio_name);
int regulator_common_get_enable(const udevice *dev, regulator_common_plat *plat);
[[nodiscard]] int regulator_common_set_enable(const udevice *dev, regulator_common_plat *plat, bool enable);

// Drives the line by which a regulator is controlled.
[[nodiscard]] int regulator_set_gpio(const udevice *dev, gpio_desc *gpio, bool value);

}  // namespace tarn
