// Command "gpio": reads and drives lines, and shows what they are used for.
#include "drivers/gpio/gpio.h"

#include <cstring>

#include "common/text/format.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

class Listing {
 public:
  void show_bank(udevice *dev, const char *name, bool show_all) {
    int count;
    bank_ = gpio_get_bank_info(dev, &count);
    bank_shown_ = false;
    const char *number = name;
    if (name && bank_) {
      size_t length = strlen(bank_);
      if (strncasecmp(name, bank_, length)) return;
      number = name + length;
    }
    if (!number || !*number) {
      for (int offset = 0; offset < count; ++offset) show_line(dev, offset, show_all);
    } else if (ulong offset; parse_ulong(number, 10, &offset)) {
      show_line(dev, int(offset), true);
    }
  }

 private:
  void show_line(udevice *dev, int offset, bool even_unused) {
    int function = gpio_get_function(dev, offset, nullptr);
    if (function == GPIOF_UNUSED && !even_unused) return;
    char text[80];
    int err = function < 0 ? function : 0;
    if (!err) {
      if (bank_ && !bank_shown_) {
        printf("%sBank %s:\n", anything_shown_ ? "\n" : "", bank_);
        bank_shown_ = anything_shown_ = true;
      }
      err = gpio_get_status(dev, offset, text, sizeof text);
    }
    if (err) printf("Error %d\n", err);
    else printf("%s\n", text);
  }

  const char *bank_ = nullptr;
  bool bank_shown_ = false, anything_shown_ = false;
};

int show_status(const char *name, bool show_all) {
  if (name && !*name) name = nullptr;
  Listing listing;
  int result = 0;
  for (udevice &dev : devices(UCLASS_GPIO)) {
    if (int err = device_probe(&dev)) {
      printf("GPIO device %s probe error %i\n", dev.name, err);
      result = err;
    } else {
      listing.show_bank(&dev, name, show_all);
    }
  }
  return result;
}

// Returns the new level, or a negative error code.
int drive(uint gpio, char action) {
  int value = action == 's';
  if (action == 't') {
    value = gpio_get_value(gpio);
    if (value < 0) return value;
    value = !value;
  }
  int err = gpio_direction_output(gpio, value);
  return err ? err : value;
}

int operate(uint gpio, const char *name, char action) {
  int value;
  if (action == 'i') {
    int err = gpio_direction_input(gpio);
    value = err ? err : gpio_get_value(gpio);
  } else {
    value = drive(gpio, action);
  }
  printf("gpio: pin %s (gpio %u) value is ", name, gpio);
  if (value < 0) {
    printf("unknown (ret=%d)\n", value);
    return CMD_RET_FAILURE;
  }
  printf("%d\n", value);
  if (action == 'i') return value;

  int level = gpio_get_value(gpio);
  if (level == value) return CMD_RET_SUCCESS;
  if (level < 0) printf("   Warning: no access to GPIO output value\n");
  else printf("   Warning: value of pin is still %d\n", level);
  return CMD_RET_FAILURE;
}

int do_gpio(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (!strncmp(argv[1], "status", 2)) {
    bool show_all = argc > 2 && !strcmp(argv[2], "-a");
    int name = 2 + show_all;
    return cmd_process_error(cmdtp, show_status(argc > name ? argv[name] : nullptr, show_all));
  }

  char action = argv[1][0];
  if (argc < 3 || !action || !strchr("isct", action)) return CMD_RET_USAGE;
  uint gpio;
  if (int err = gpio_lookup_name(argv[2], nullptr, nullptr, &gpio)) {
    printf("GPIO: '%s' not found\n", argv[2]);
    return cmd_process_error(cmdtp, err);
  }
  int requested = gpio_request(gpio, "cmd_gpio");
  if (requested && requested != -EBUSY) {
    printf("gpio: requesting pin %u failed\n", gpio);
    return CMD_RET_USAGE;
  }
  int result = operate(gpio, argv[2], action);
  if (!requested) gpio_free(gpio);
  return result;
}

}  // namespace

COMMAND(gpio) = {
    .name = "gpio",
    .maxargs = 4,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_gpio,
    .usage = "query and control gpio pins",
    .help =
        "<input|set|clear|toggle> <pin>\n"
        "    - input/set/clear/toggle the specified pin\n"
        "gpio status [-a] [<bank> | <pin>]  - show [all/claimed] GPIOs",
};

}  // namespace tarn
