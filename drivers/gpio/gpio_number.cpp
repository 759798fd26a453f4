// GPIO lines by their number among all banks.
#include "drivers/gpio/gpio.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns a number counted across the probed banks into a bank and an offset, then lets the
// descriptor functions do the work. Each call looks the line up afresh, which matters because
// probing or removing a bank can shift the numbers. The descriptor starts without flags, so no
// level is inverted.
int find_line(uint gpio, gpio_desc *desc) {
  for (udevice &dev : probed_devices(UCLASS_GPIO)) {
    auto *bank = uclass_priv<gpio_dev_priv>(&dev);
    // With base 16 and 16 lines, number 19 gives offset 3. Comparing with the base first keeps the
    // unsigned subtraction from wrapping.
    if (gpio < bank->gpio_base || gpio - bank->gpio_base >= bank->gpio_count) continue;
    *desc = {.dev = &dev, .offset = gpio - bank->gpio_base};
    return 0;
  }
  return -ENOENT;
}

}  // namespace

int gpio_request(uint gpio, const char *label) {
  gpio_desc desc;
  int err = find_line(gpio, &desc);
  return err ? err : dm_gpio_request(&desc, label);
}

int gpio_free(uint gpio) {
  gpio_desc desc;
  int err = find_line(gpio, &desc);
  return err ? err : dm_gpio_free(desc.dev, &desc);
}

int gpio_get_value(uint gpio) {
  gpio_desc desc;
  int err = find_line(gpio, &desc);
  return err ? err : dm_gpio_get_value(&desc);
}

int gpio_direction_input(uint gpio) {
  gpio_desc desc;
  int err = find_line(gpio, &desc);
  return err ? err : dm_gpio_set_dir_flags(&desc, GDF_IN);
}

int gpio_direction_output(uint gpio, int value) {
  gpio_desc desc;
  int err = find_line(gpio, &desc);
  return err ? err : dm_gpio_set_dir_flags(&desc, GDF_OUT | (value ? ulong{GDF_OUT_ACTIVE} : 0));
}

}  // namespace tarn
