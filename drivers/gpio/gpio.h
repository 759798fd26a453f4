// General-purpose I/O lines. Each device of the class is a bank of lines. Drivers request the lines in a "-gpios"
// property of their node and get a descriptor, which uses logical levels: 1 is active, whether that is high or low
// electrically.
#pragma once

#include "common/text/checked_format.h"
#include "drivers/core/device.h"

namespace tarn {

struct ofnode_phandle_args;

enum gpio_desc_flags : ulong {
  GDF_OUT = 0x2,
  GDF_IN = 0x4,
  GDF_ACTIVE_LOW = 0x8,
  GDF_OUT_ACTIVE = 0x10,
  GDF_OPEN_DRAIN = 0x20,
  GDF_OPEN_SOURCE = 0x40,
  GDF_PULL_UP = 0x80,
  GDF_PULL_DOWN = 0x100,
  GDF_DIR_MASK = GDF_OUT | GDF_IN | GDF_OUT_ACTIVE,
};

// A requested line. `dev` is null if there is none.
struct gpio_desc {
  udevice *dev;
  ulong flags;  // logical, before the inversion of active-low lines
  uint offset;
};

inline bool dm_gpio_is_valid(const gpio_desc *desc) { return desc && desc->dev; }

enum gpio_func_t : int {
  GPIOF_INPUT,
  GPIOF_OUTPUT,
  GPIOF_UNUSED,
  GPIOF_UNKNOWN,
  GPIOF_FUNC,
  GPIOF_PROTECTED,
  GPIOF_COUNT,
};

// The functions of a bank's driver. The flags and values passed to them refer to electrical levels.
struct dm_gpio_ops {
  int (*request)(udevice *dev, uint offset, const char *label);
  int (*rfree)(udevice *dev, uint offset);
  int (*direction_input)(udevice *dev, uint offset);
  int (*direction_output)(udevice *dev, uint offset, int value);
  int (*get_value)(udevice *dev, uint offset);
  int (*set_value)(udevice *dev, uint offset, int value);
  int (*get_function)(udevice *dev, uint offset);
  int (*xlate)(udevice *dev, gpio_desc *desc, ofnode_phandle_args *args);
  int (*set_flags)(udevice *dev, uint offset, ulong flags);
  int (*get_flags)(udevice *dev, uint offset, ulong *flagsp);
};

// The class's data of each bank. The driver sets the first two fields in its probe function.
struct gpio_dev_priv {
  const char *bank_name;
  uint gpio_count;
  uint gpio_base;  // number of the first line among all banks
  char **name;     // a label for each line, null if the line isn't in use
};

// Lines named in the device tree.
[[nodiscard]] int gpio_request_by_name(udevice *dev, const char *list_name, int index, gpio_desc *desc, ulong flags);
[[nodiscard]] int gpio_request_by_name_nodev(ofnode node, const char *list_name, int index, gpio_desc *desc,
                                             ulong flags);
[[nodiscard]] int gpio_request_list_by_name(udevice *dev, const char *list_name, gpio_desc *desc, uint max_count,
                                            ulong flags);
[[nodiscard]] int gpio_request_list_by_name_nodev(ofnode node, const char *list_name, gpio_desc *desc, uint max_count,
                                                  ulong flags);
[[nodiscard]] int gpio_dev_request_index(udevice *dev, const char *nodename, const char *list_name, int index,
                                         ulong flags, uint dtflags, gpio_desc *desc);
gpio_desc *devm_gpiod_get_index(udevice *dev, const char *id, uint index, ulong flags);
gpio_desc *devm_gpiod_get_index_optional(udevice *dev, const char *id, uint index, ulong flags);

// Requesting and freeing.
[[nodiscard]] int dm_gpio_request(gpio_desc *desc, const char *label);
[[nodiscard]] int dm_gpio_requestf_unchecked(gpio_desc *desc, const char *fmt, ...);
template <class... Arguments>
[[nodiscard, gnu::always_inline]] inline int dm_gpio_requestf(gpio_desc *desc, Format<Arguments...> format,
                                                              Arguments... arguments) {
  return dm_gpio_requestf_unchecked(desc, format.text, arguments...);
}
int dm_gpio_free(udevice *dev, gpio_desc *desc);
int gpio_free_list(udevice *dev, gpio_desc *desc, int count);
int gpio_free_list_nodev(gpio_desc *desc, int count);
// Frees lines that the device's own pin settings have claimed, so that its driver can request them.
void gpio_take_from_pins(udevice *dev, const char *list_name);
// For the pin controller: marks the line as used by `label`, even if it was in use before.
[[nodiscard]] int gpio_relabel(udevice *dev, uint offset, const char *label);

// Lookup by name, such as "PA3", or by a number among all banks.
[[nodiscard]] int dm_gpio_lookup_name(const char *name, gpio_desc *desc);
[[nodiscard]] int gpio_lookup_name(const char *name, udevice **devp, uint *offsetp, uint *gpiop);

// Using a requested line.
int dm_gpio_get_value(const gpio_desc *desc);
int dm_gpio_set_value(const gpio_desc *desc, int value);
[[nodiscard]] int dm_gpio_clrset_flags(gpio_desc *desc, ulong clr, ulong set);
int dm_gpio_set_dir_flags(gpio_desc *desc, ulong flags);

// Describing lines and banks.
int gpio_get_function(udevice *dev, int offset, const char **namep);
int gpio_get_raw_function(udevice *dev, int offset, const char **namep);
[[nodiscard]] int gpio_get_status(udevice *dev, int offset, char *buf, int buffsize);
const char *gpio_get_bank_info(udevice *dev, int *bit_count);

// Lines by their number among all banks; always electrical levels.
[[nodiscard]] int gpio_request(uint gpio, const char *label);
int gpio_free(uint gpio);
int gpio_get_value(uint gpio);
[[nodiscard]] int gpio_direction_input(uint gpio);
[[nodiscard]] int gpio_direction_output(uint gpio, int value);

}  // namespace tarn
