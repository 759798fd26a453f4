// A backlight that is switched by a GPIO.
#include "drivers/core/device_read.h"
#include "drivers/video/panel/panel.h"

namespace tarn {
namespace {

struct gpio_backlight_priv {
  gpio_desc gpio;
  bool def_value;  // switched on when probed
};

int gpio_backlight_of_to_plat(udevice *dev) {
  auto *light = priv<gpio_backlight_priv>(dev);
  light->def_value = dev_read_bool(dev, "default-on");
  return gpio_request_by_name(dev, "gpios", 0, &light->gpio, GDF_OUT);
}

int gpio_backlight_enable(udevice *dev) {
  dm_gpio_set_value(&priv<gpio_backlight_priv>(dev)->gpio, 1);
  return 0;
}

int gpio_backlight_probe(udevice *dev) {
  return priv<gpio_backlight_priv>(dev)->def_value ? gpio_backlight_enable(dev) : 0;
}

constexpr backlight_ops gpio_backlight_ops = {.enable = gpio_backlight_enable};
constexpr udevice_id gpio_backlight_ids[] = {{"gpio-backlight"}, {}};

}  // namespace

DRIVER(gpio_backlight) = {
    .name = "gpio_backlight",
    .id = UCLASS_PANEL_BACKLIGHT,
    .of_match = gpio_backlight_ids,
    .probe = gpio_backlight_probe,
    .of_to_plat = gpio_backlight_of_to_plat,
    .priv_auto = sizeof(gpio_backlight_priv),
    .ops = &gpio_backlight_ops,
};

}  // namespace tarn
