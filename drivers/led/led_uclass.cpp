// The LED class. LEDs with a default state are probed and set during start-up.
#include <cstring>

#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "drivers/core/find_by_label.h"
#include "drivers/led/led.h"

namespace tarn {
namespace {

led_state_t read_default_state(const udevice *dev) {
  const char *state = dev_read_string(dev, "default-state");
  if (state && !strncmp(state, "on", 2)) return LEDST_ON;
  // Other text, such as "keep", is treated like a missing property: LEDST_COUNT, so start-up
  // leaves the LED alone.
  if (state && !strncmp(state, "off", 3)) return LEDST_OFF;
  return LEDST_COUNT;
}

int led_post_bind(udevice *dev) {
  auto data = uclass_plat<led_uc_plat>(dev);
  data->label = dev_read_string(dev, "label");
  if (!data->label) data->label = ofnode_get_name(dev_ofnode(dev));
  data->default_state = read_default_state(dev);
  // Nothing else may ask for this LED, so the flag has it probed after binding; led_post_probe
  // then applies the state.
  if (data->default_state != LEDST_COUNT) dev->flags_ |= DEVF_PROBE_AFTER_BIND;
  return 0;
}

int led_post_probe(udevice *dev) {
  led_state_t state = uclass_plat<led_uc_plat>(dev)->default_state;
  // Needs the driver's own probe to have run, since a GPIO LED has no line before that. The result
  // is dropped, so an LED that can't be set still counts as probed.
  if (state != LEDST_COUNT) led_set_state(dev, state);
  return 0;
}

}  // namespace

int led_get_by_label(const char *label, udevice **devp) {
  return get_device_by_label<led_uc_plat>(UCLASS_LED, label, devp);
}

int led_set_state(udevice *dev, led_state_t state) {
  auto ops = driver_ops<led_ops>(dev);
  // A driver may leave out an operation; the caller then gets -ENOSYS.
  return ops->set_state ? ops->set_state(dev, state) : -ENOSYS;
}

int led_get_state(udevice *dev) {
  auto ops = driver_ops<led_ops>(dev);
  return ops->get_state ? ops->get_state(dev) : -ENOSYS;
}

UCLASS_DRIVER(led) = {
    .name = "led",
    .id = UCLASS_LED,
    .post_bind = led_post_bind,
    .post_probe = led_post_probe,
    .per_device_plat_auto = sizeof(led_uc_plat),
};

}  // namespace tarn
