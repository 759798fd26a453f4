// Recovery of a stuck bus. A chip that was interrupted in the middle of a read holds the data line low until it gets
// enough clock pulses to finish. To send them, the two lines are driven as plain GPIO lines.
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/gpio/gpio.h"
#include "drivers/i2c/i2c.h"
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// An open-drain line, marked active-low in the device tree: logical 1 means pulled to ground.
class BusLine {
 public:
  BusLine(gpio_desc *pin, uint delay) : pin_{pin}, delay_{delay} {}
  void release() const { set(GDF_IN); }
  void pull() const { set(GDF_OUT | GDF_OUT_ACTIVE); }
  bool is_free() const { return dm_gpio_get_value(pin_) == 0; }

 private:
  void set(ulong flags) const {
    dm_gpio_set_dir_flags(pin_, flags);
    udelay(delay_);
  }

  gpio_desc *pin_;
  uint delay_;
};

bool clock_until_free(const BusLine &sda, const BusLine &scl, uint scl_count) {
  while (scl_count--) {
    scl.release();
    scl.pull();
    if (sda.is_free()) return true;
  }
  return false;
}

}  // namespace

int i2c_deblock_gpio_loop(gpio_desc *sda_pin, gpio_desc *scl_pin, uint scl_count, uint start_count, uint delay) {
  BusLine sda{sda_pin, delay}, scl{scl_pin, delay};
  dm_gpio_set_dir_flags(sda_pin, GDF_IN);
  scl.release();

  bool came_free = clock_until_free(sda, scl, scl_count);
  for (uint i = 0; came_free && i < start_count; i++) {
    udelay(delay);
    sda.release();
    scl.release();
    sda.pull();
    scl.pull();
  }

  sda.pull();  // the stop condition
  scl.release();
  sda.release();
  return came_free && sda.is_free() && scl.is_free() ? 0 : -EREMOTEIO;
}

int i2c_deblock(udevice *bus) {
  if (auto deblock = driver_ops<dm_i2c_ops>(bus)->deblock) return deblock(bus);

  gpio_take_from_pins(bus, "gpios");
  gpio_desc pins[2];  // data, clock
  int count = gpio_request_list_by_name(bus, "gpios", pins, std::size(pins), GDF_IN);
  if (count < 0) return count;
  int result = count < int(std::size(pins)) ? -ENOENT : pinctrl_select_state(bus, "gpio");
  if (!result) result = i2c_deblock_gpio_loop(&pins[0], &pins[1], 9, 0, 5);
  gpio_free_list(bus, pins, count);
  int error = pinctrl_select_state(bus, "default");
  return error ? error : result;
}

}  // namespace tarn
