// Push-buttons on GPIO lines. The node that contains them is a device of this driver as well, but without a label.
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/button/button.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr ulong kSettlingTimeUs = 10'000;  // 50 kOhm and 100 nF, the usual capacitor of a button

struct button_gpio_priv {
  gpio_desc gpio;
  int linux_code;
};

int button_gpio_get_state(udevice *dev) {
  const gpio_desc *line = &priv<button_gpio_priv>(dev)->gpio;
  if (!dm_gpio_is_valid(line)) return -EREMOTEIO;
  int level = dm_gpio_get_value(line);
  if (level < 0) return level;
  return level ? BUTTON_ON : BUTTON_OFF;
}

int button_gpio_get_code(udevice *dev) {
  int code = priv<button_gpio_priv>(dev)->linux_code;
  return code ? code : -ENODATA;
}

int button_gpio_probe(udevice *dev) {
  if (!uclass_plat<button_uc_plat>(dev)->label) return 0;
  auto data = priv<button_gpio_priv>(dev);
  if (int error = gpio_request_by_name(dev, "gpios", 0, &data->gpio, GDF_IN)) return error;
  // If only the chip's own weak resistor pulls the line, a released button looks pressed at first.
  (void)wait_until([&] { return !dm_gpio_get_value(&data->gpio); }, kSettlingTimeUs);
  u32 code;
  int error = dev_read_u32(dev, "linux,code", &code);
  if (error) dm_gpio_free(dev, &data->gpio);
  else data->linux_code = code;
  return error;
}

int button_gpio_remove(udevice *dev) {
  gpio_desc *line = &priv<button_gpio_priv>(dev)->gpio;
  return dm_gpio_is_valid(line) ? dm_gpio_free(dev, line) : 0;
}

int button_gpio_bind(udevice *group) {
  // A button is bound by its group and has no buttons itself.
  if (device_get_uclass_id(dev_get_parent(group)) == UCLASS_BUTTON) return 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(group))) {
    if (!ofnode_is_enabled(node)) continue;
    const char *label = ofnode_read_string(node, "label");
    if (!label) {
      dev_err(group, "%s has no label\n", ofnode_get_name(node));
      return -EINVAL;
    }
    udevice *button;
    if (int error = device_bind_driver_to_node(group, "button_gpio", ofnode_get_name(node), node, &button))
      return error;
    uclass_plat<button_uc_plat>(button)->label = label;
  }
  return 0;
}

constexpr button_ops button_gpio_ops = {.get_state = button_gpio_get_state, .get_code = button_gpio_get_code};

constexpr udevice_id button_gpio_ids[] = {{"gpio-keys"}, {"gpio-keys-polled"}, {}};

}  // namespace

DRIVER(button_gpio) = {
    .name = "button_gpio",
    .id = UCLASS_BUTTON,
    .of_match = button_gpio_ids,
    .bind = button_gpio_bind,
    .probe = button_gpio_probe,
    .remove = button_gpio_remove,
    .priv_auto = sizeof(button_gpio_priv),
    .ops = &button_gpio_ops,
};

}  // namespace tarn
