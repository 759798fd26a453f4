// Command "pinmux": shows what each pin is used for.
#include <cstring>

#include "common/text/format.h"
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

constinit udevice *current_controller = nullptr;

int do_dev(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc == 1 && !current_controller) {
    printf("Pin-controller device is not set!\n");
    return CMD_RET_USAGE;
  }
  if (argc > 1) {
    udevice *dev;
    if (uclass_get_device_by_name(UCLASS_PINCTRL, argv[1], &dev)) {
      printf("Can't get the pin-controller: %s!\n", argv[1]);
      return CMD_RET_FAILURE;
    }
    current_controller = dev;
  }
  printf("dev: %s\n", current_controller->name);
  return CMD_RET_SUCCESS;
}

// Shows all pins, or only the one named `wanted`. Returns -ENOENT if nothing was shown.
int show_pinmux(udevice *dev, const char *wanted) {
  constexpr int kNameSize = 16, kMuxingSize = 80;
  int count = pinctrl_get_pins_count(dev);
  if (count < 0) {
    printf("Ops get_pins_count not supported by %s\n", dev->name);
    return count;
  }
  int result = -ENOENT;
  for (int pin = 0; pin < count; ++pin) {
    char name[kNameSize], muxing[kMuxingSize];
    if (int err = pinctrl_get_pin_name(dev, pin, name, sizeof name)) {
      printf("Ops get_pin_name error (%d) by %s\n", err, dev->name);
      return err;
    }
    if (wanted && strcmp(wanted, name)) continue;
    if (int err = pinctrl_get_pin_muxing(dev, pin, muxing, sizeof muxing)) {
      printf("Ops get_pin_muxing error (%d) by %s in %s\n", err, name, dev->name);
      return err;
    }
    printf("%-*s: %-*s\n", kNameSize, name, kMuxingSize, muxing);
    result = 0;
  }
  return result;
}

int do_status(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 2) {
    if (!current_controller) {
      printf("pin-controller device not selected\n");
      return CMD_RET_FAILURE;
    }
    return show_pinmux(current_controller, nullptr) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
  }
  bool all = !strcmp(argv[1], "-a");
  for (udevice &dev : probed_devices(UCLASS_PINCTRL)) {
    if (all) printf("--------------------------\n%s:\n", dev.name);
    if (!show_pinmux(&dev, all ? nullptr : argv[1]) && !all) return CMD_RET_SUCCESS;
  }
  if (all) return CMD_RET_SUCCESS;
  printf("%s not found\n", argv[1]);
  return CMD_RET_FAILURE;
}

int do_list(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto line = [](const char *device, const char *driver, const char *parent) {
    constexpr int kWidth = 30;
    printf("| %-*.*s| %-*.*s| %s\n", kWidth, kWidth, device, kWidth, kWidth, driver, parent);
  };
  line("Device", "Driver", "Parent");
  for (udevice &dev : probed_devices(UCLASS_PINCTRL)) line(dev.name, dev.driver->name, dev.parent->name);
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl pinmux_commands[] = {
    {.name = "dev", .maxargs = 2, .cmd = do_dev},
    {.name = "list", .maxargs = 1, .cmd = do_list},
    {.name = "status", .maxargs = 2, .cmd = do_status},
};

int do_pinmux(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, pinmux_commands, flag, argc, argv);
}

}  // namespace

COMMAND(pinmux) = {
    .name = "pinmux",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_pinmux,
    .usage = "show pin-controller muxing",
    .help =
        "list                     - list UCLASS_PINCTRL devices\n"
        "pinmux dev [pincontroller-name] - select pin-controller device\n"
        "pinmux status [-a | pin-name]   - print pin-controller muxing [for all | for pin-name]\n",
};

}  // namespace tarn
