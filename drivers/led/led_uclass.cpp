// LEDs. They hang on GPIO lines, which are not driven yet.
#include "drivers/led/led.h"
#include "lib/error_codes.h"

namespace tarn {

int led_get_by_label(const char *label, udevice **devp) { return -ENODEV; }
int led_set_state(udevice *dev, led_state_t state) { return -ENOSYS; }
int led_get_state(udevice *dev) { return -ENOSYS; }

}  // namespace tarn
