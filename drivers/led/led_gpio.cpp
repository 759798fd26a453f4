// LEDs on GPIO lines.
#include "devicetree/ofnode.h"
#include "drivers/gpio/gpio.h"
#include "drivers/led/led.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The line is invalid until led_gpio_probe has requested it, which is the state that the handlers
// below test for.
struct led_gpio_priv {
  gpio_desc gpio;
};

int gpio_led_set_state(udevice *dev, led_state_t state) {
  gpio_desc *line = &priv<led_gpio_priv>(dev)->gpio;
  if (!dm_gpio_is_valid(line)) return -EREMOTEIO;
  switch (state) {
    case LEDST_OFF:
    // LEDST_OFF is 0 and LEDST_ON is 1, so the state can be passed on as the line's value.
    case LEDST_ON: return dm_gpio_set_value(line, state);
    case LEDST_TOGGLE: {
      // A negative level is an error and goes back to the caller without driving the line;
      // otherwise level 1 becomes 0 and level 0 becomes 1.
      int level = dm_gpio_get_value(line);
      return level < 0 ? level : dm_gpio_set_value(line, !level);
    }
    default: return -ENOSYS;
  }
}

int gpio_led_get_state(udevice *dev) {
  const gpio_desc *line = &priv<led_gpio_priv>(dev)->gpio;
  if (!dm_gpio_is_valid(line)) return -EREMOTEIO;
  int level = dm_gpio_get_value(line);
  if (level < 0) return level;
  return level ? LEDST_ON : LEDST_OFF;
}

int led_gpio_probe(udevice *dev) {
  return gpio_request_by_name(dev, "gpios", 0, &priv<led_gpio_priv>(dev)->gpio, GDF_OUT);
}

int led_gpio_remove(udevice *dev) {
  gpio_desc *line = &priv<led_gpio_priv>(dev)->gpio;
  // Having no line to free counts as success.
  return dm_gpio_is_valid(line) ? dm_gpio_free(dev, line) : 0;
}

// The LED nodes are bound by driver name, so the string has to equal the name in DRIVER(led_gpio).
// The first failure ends the loop.
int led_gpio_wrap_bind(udevice *dev) {
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev)))
    if (int error = device_bind_driver_to_node(dev, "gpio_led", ofnode_get_name(node), node, nullptr)) return error;
  return 0;
}

constexpr led_ops gpio_led_ops = {.set_state = gpio_led_set_state, .get_state = gpio_led_get_state};

constexpr udevice_id led_gpio_ids[] = {{"gpio-leds"}, {}};

}  // namespace

DRIVER(led_gpio) = {
    .name = "gpio_led",
    .id = UCLASS_LED,
    .probe = led_gpio_probe,
    .remove = led_gpio_remove,
    .priv_auto = sizeof(led_gpio_priv),
    .ops = &gpio_led_ops,
};

// The node that contains the nodes of the LEDs.
DRIVER(led_gpio_wrap) = {
    .name = "gpio_led_wrap",
    .id = UCLASS_NOP,
    .of_match = led_gpio_ids,
    .bind = led_gpio_wrap_bind,
};

}  // namespace tarn
