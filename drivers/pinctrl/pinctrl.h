// Pin control: puts the pins of a device into a named state of its device-tree node, and tells what each pin does.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

struct pinconf_param {
  const char *property;
  uint param;
  u32 default_value;
};

// A driver's operations. A selector is the number of a pin, group or function.
struct pinctrl_ops {
  int (*get_pins_count)(udevice *dev);
  const char *(*get_pin_name)(udevice *dev, uint selector);
  int (*get_groups_count)(udevice *dev);
  const char *(*get_group_name)(udevice *dev, uint selector);
  int (*get_functions_count)(udevice *dev);
  const char *(*get_function_name)(udevice *dev, uint selector);
  int (*pinmux_set)(udevice *dev, uint pin_selector, uint func_selector);
  int (*pinmux_group_set)(udevice *dev, uint group_selector, uint func_selector);
  int (*pinmux_property_set)(udevice *dev, u32 pinmux_group);
  uint pinconf_num_params;
  const pinconf_param *pinconf_params;
  int (*pinconf_set)(udevice *dev, uint pin_selector, uint param, uint argument);
  int (*pinconf_group_set)(udevice *dev, uint group_selector, uint param, uint argument);
  int (*set_state)(udevice *dev, udevice *config);
  int (*set_state_simple)(udevice *dev, udevice *periph);
  int (*request)(udevice *dev, int func, int flags);
  int (*get_periph_id)(udevice *dev, udevice *periph);
  int (*get_gpio_mux)(udevice *dev, int banknum, int index);
  int (*get_pin_muxing)(udevice *dev, uint selector, char *buf, int size);
  int (*gpio_request_enable)(udevice *dev, uint selector);
  int (*gpio_disable_free)(udevice *dev, uint selector);
};

// Returns 0 even if a configuration could not be applied, -ENOSYS if the device does not have this state.
int pinctrl_select_state(udevice *dev, const char *statename);

int pinctrl_get_pins_count(udevice *dev);
[[nodiscard]] int pinctrl_get_pin_name(udevice *dev, int selector, char *buf, int size);
[[nodiscard]] int pinctrl_get_pin_muxing(udevice *dev, int selector, char *buf, int size);

}  // namespace tarn
