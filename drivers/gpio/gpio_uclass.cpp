// The GPIO class. There are no banks yet, so no line is ever found.
#include "drivers/gpio/gpio.h"
#include "lib/error_codes.h"

namespace tarn {

int gpio_request_by_name(udevice *, const char *, int, gpio_desc *desc, ulong) { return *desc = {}, -ENOENT; }
int gpio_request_by_name_nodev(ofnode, const char *, int, gpio_desc *desc, ulong) { return *desc = {}, -ENOENT; }
int gpio_request_list_by_name(udevice *, const char *, gpio_desc *, uint, ulong) { return 0; }
int gpio_request_list_by_name_nodev(ofnode, const char *, gpio_desc *, uint, ulong) { return 0; }
gpio_desc *devm_gpiod_get_index(udevice *, const char *, uint, ulong) { return error_pointer<gpio_desc>(-ENOENT); }
gpio_desc *devm_gpiod_get_index_optional(udevice *, const char *, uint, ulong) { return nullptr; }
int dm_gpio_request(gpio_desc *, const char *) { return -ENODEV; }
int dm_gpio_free(udevice *, gpio_desc *) { return -ENXIO; }
int gpio_free_list(udevice *, gpio_desc *, int) { return 0; }
int gpio_free_list_nodev(gpio_desc *, int) { return 0; }
int dm_gpio_lookup_name(const char *, gpio_desc *) { return -EINVAL; }
int dm_gpio_get_value(const gpio_desc *) { return -EBUSY; }
int dm_gpio_set_value(const gpio_desc *, int) { return -EBUSY; }
int dm_gpio_clrset_flags(gpio_desc *, ulong, ulong) { return -EBUSY; }
int dm_gpio_set_dir_flags(gpio_desc *, ulong) { return -EBUSY; }
int gpio_get_function(udevice *, int, const char **) { return -ENODEV; }

}  // namespace tarn
