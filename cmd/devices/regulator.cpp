// Command "regulator": shows and controls voltage regulators.
#include "drivers/power/regulator/regulator.h"

#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "lib/text/errno_text.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constinit udevice *currdev = nullptr;

int failure(int err) {
  printf("Error: %d (%s)\n", err, errno_str(err));
  return CMD_RET_FAILURE;
}

const dm_regulator_uclass_plat *constraints(const udevice *dev) { return uclass_plat<dm_regulator_uclass_plat>(dev); }

// Returns the data of the selected regulator, on which the operations below work, or null after printing a message.
const dm_regulator_uclass_plat *current() {
  if (!currdev) {
    printf("First, set the regulator device!\n");
    return nullptr;
  }
  auto *plat = constraints(currdev);
  if (!plat) log_err(UCLASS_REGULATOR, "Regulator: %s - missing platform data!\n", currdev->name);
  return plat;
}

bool refuse_fixed(const dm_regulator_uclass_plat *plat) {
  if (plat->type != REGULATOR_TYPE_FIXED) return false;
  printf("Operation not allowed for fixed regulator!\n");
  return true;
}

bool outside(int value, int min, int max) {
  return (min != -ENODATA && value < min) || (max != -ENODATA && value > max);
}

bool parse_value(const char *text, int *value) {
  u32 number;
  if (!parse_u32(text, 0, &number)) return false;
  *value = int(number);
  return *value >= 0;
}

const char *truth(bool value) { return value ? "true" : "false"; }

const char *mode_name(udevice *dev, int id) {
  const dm_regulator_mode *modes;
  int count = regulator_mode(dev, &modes);
  for (int i = 0; modes && i < count; ++i)
    if (modes[i].id == id) return modes[i].name;
  return nullptr;
}

void show_constraint(const char *label, int value, const char *name = nullptr) {
  printf("%-*s", 18, label);
  if (value < 0) printf(" %s (err: %d)\n", errno_str(value), value);
  else if (name) printf(" %d (%s)\n", value, name);
  else printf(" %d\n", value);
}

int do_dev(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc > 1) {
    udevice *dev;
    if (int err = regulator_get_by_platname(argv[1], &dev)) {
      printf("Can't get the regulator: %s!\n", argv[1]);
      return failure(err);
    }
    currdev = dev;
  }
  if (!currdev) {
    printf("Regulator device is not set!\n\n");
    return CMD_RET_USAGE;
  }
  auto *plat = constraints(currdev);
  if (!plat) {
    printf("%s: no regulator platform data!\n", currdev->name);
    return failure(-ENXIO);
  }
  printf("dev: %s @ %s\n", plat->name, currdev->name);
  return CMD_RET_SUCCESS;
}

int do_list(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto line = [](const char *device, const char *name, const char *parent) {
    constexpr int kDeviceWidth = 20, kNameWidth = 32;
    printf("| %-*.*s| %-*.*s| %s\n", kDeviceWidth, kDeviceWidth, device, kNameWidth, kNameWidth, name, parent);
  };
  line("Device", "regulator-name", "Parent");
  uclass *uc;
  if (int err = uclass_get(UCLASS_REGULATOR, &uc)) return failure(err);
  for (const udevice &dev : devices(uc)) line(dev.name, constraints(&dev)->name, dev.parent->name);
  return CMD_RET_SUCCESS;
}

int do_info(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto *plat = current();
  if (!plat) return CMD_RET_FAILURE;
  const udevice *parent = dev_get_parent(currdev);
  constexpr int kWidth = 18;
  printf("%s\n%-*s %s\n%-*s %s\n%-*s %s\n%-*s %s\n%-*s\n", "Regulator info:", kWidth, "* regulator-name:", plat->name,
         kWidth, "* device name:", currdev->name, kWidth, "* parent name:", parent->name, kWidth,
         "* parent uclass:", dev_get_uclass_name(parent), kWidth, "* constraints:");
  show_constraint("  - min uV:", plat->min_uV);
  show_constraint("  - max uV:", plat->max_uV);
  show_constraint("  - min uA:", plat->min_uA);
  show_constraint("  - max uA:", plat->max_uA);
  show_constraint("  - always on:", plat->always_on, truth(plat->always_on));
  show_constraint("  - boot on:", plat->boot_on, truth(plat->boot_on));
  const dm_regulator_mode *modes;
  int count = regulator_mode(currdev, &modes);
  show_constraint("* op modes:", count);
  for (int i = 0; modes && i < count; ++i) show_constraint("  - mode id:", modes[i].id, modes[i].name);
  return CMD_RET_SUCCESS;
}

void show_status_row(udevice *dev, int probed) {
  auto number = [](int value) {
    if (value < 0) printf("%10s ", "-");
    else printf("%10d ", value);
  };
  printf("%-20s %-10s ", constraints(dev)->name, regulator_get_enable(dev) > 0 ? "enabled" : "disabled");
  number(regulator_get_value(dev));
  number(regulator_get_current(dev));
  int mode = regulator_get_mode(dev);
  const char *name = mode < 0 ? nullptr : mode_name(dev, mode);
  printf("%-10s %i\n", name ?: "-", probed);
}

int show_all_status() {
  printf("%-20s %-10s %10s %10s %-10s %s\n", "Name", "Enabled", "uV", "mA", "Mode", "Status");
  for (udevice &dev : devices(UCLASS_REGULATOR)) {
    int err = device_probe(&dev);
    if (err) printf("%-20s %-10s %10s %10s %-10s %i\n", constraints(&dev)->name, "disabled", "-", "-", "-", err);
    else show_status_row(&dev, err);
  }
  return CMD_RET_SUCCESS;
}

int do_status(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc > 1 && strcmp(argv[1], "-a")) return CMD_RET_USAGE;
  if (argc > 1 || !currdev) return show_all_status();
  auto *plat = current();
  if (!plat) return CMD_RET_FAILURE;
  printf("Regulator %s status:\n", plat->name);
  int enabled = regulator_get_enable(currdev);
  show_constraint(" * enable:", enabled, truth(enabled));
  show_constraint(" * value uV:", regulator_get_value(currdev));
  show_constraint(" * current uA:", regulator_get_current(currdev));
  int mode = regulator_get_mode(currdev);
  show_constraint(" * mode id:", mode, mode_name(currdev, mode));
  return CMD_RET_SUCCESS;
}

int fail_with(const char *format, int err) {
  printf(runtime_format(format), constraints(currdev)->name);
  return failure(err);
}

int do_value(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto *plat = current();
  if (!plat) return CMD_RET_FAILURE;
  if (argc == 1) {
    int value = regulator_get_value(currdev);
    if (value < 0) return fail_with("Regulator: %s - can't get the Voltage!\n", value);
    printf("%d uV\n", value);
    return CMD_RET_SUCCESS;
  }
  if (refuse_fixed(plat)) return CMD_RET_FAILURE;
  bool force = argc == 3 && !strcmp(argv[2], "-f");
  if (argc == 3 && !force) return CMD_RET_USAGE;
  int value;
  if (!parse_value(argv[1], &value)) return CMD_RET_USAGE;
  // If the device tree gives no maximum, `max_uV` is negative, and only "-f" can set a voltage.
  if ((value < plat->min_uV || value > plat->max_uV) && !force) {
    printf("Value exceeds regulator constraint limits %d..%d uV\n", plat->min_uV, plat->max_uV);
    return CMD_RET_FAILURE;
  }
  int err = force ? regulator_set_value_force(currdev, value) : regulator_set_value(currdev, value);
  return err ? fail_with("Regulator: %s - can't set the Voltage!\n", err) : int{CMD_RET_SUCCESS};
}

int do_current(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto *plat = current();
  if (!plat) return CMD_RET_FAILURE;
  if (argc == 1) {
    int value = regulator_get_current(currdev);
    if (value < 0) return fail_with("Regulator: %s - can't get the Current!\n", value);
    printf("%d uA\n", value);
    return CMD_RET_SUCCESS;
  }
  if (refuse_fixed(plat)) return CMD_RET_FAILURE;
  int value;
  if (!parse_value(argv[1], &value)) return CMD_RET_USAGE;
  if (outside(value, plat->min_uA, plat->max_uA)) {
    printf("Current exceeds regulator constraint limits\n");
    return CMD_RET_FAILURE;
  }
  int err = regulator_set_current(currdev, value);
  return err ? fail_with("Regulator: %s - can't set the Current!\n", err) : int{CMD_RET_SUCCESS};
}

int do_mode(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  auto *plat = current();
  if (!plat || refuse_fixed(plat)) return CMD_RET_FAILURE;
  if (argc == 1) {
    int mode = regulator_get_mode(currdev);
    if (mode < 0) return fail_with("Regulator: %s - can't get the operation mode!\n", mode);
    printf("mode id: %d\n", mode);
    return CMD_RET_SUCCESS;
  }
  int mode;
  if (!parse_value(argv[1], &mode)) return CMD_RET_USAGE;
  int err = regulator_set_mode(currdev, mode);
  return err ? fail_with("Regulator: %s - can't set the operation mode!\n", err) : int{CMD_RET_SUCCESS};
}

int do_enable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (!current()) return CMD_RET_FAILURE;
  int err = regulator_set_enable(currdev, true);
  return err ? fail_with("Regulator: %s - can't enable!\n", err) : int{CMD_RET_SUCCESS};
}

int do_disable(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (!current()) return CMD_RET_FAILURE;
  int err = regulator_set_enable(currdev, false);
  return err ? fail_with("Regulator: %s - can't disable!\n", err) : int{CMD_RET_SUCCESS};
}

constexpr cmd_tbl regulator_commands[] = {
    {.name = "dev", .maxargs = 2, .cmd = do_dev},         {.name = "list", .maxargs = 1, .cmd = do_list},
    {.name = "info", .maxargs = 2, .cmd = do_info},       {.name = "status", .maxargs = 2, .cmd = do_status},
    {.name = "value", .maxargs = 3, .cmd = do_value},     {.name = "current", .maxargs = 3, .cmd = do_current},
    {.name = "mode", .maxargs = 2, .cmd = do_mode},       {.name = "enable", .maxargs = 1, .cmd = do_enable},
    {.name = "disable", .maxargs = 1, .cmd = do_disable},
};

int do_regulator(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, regulator_commands, flag, argc, argv);
}

}  // namespace

COMMAND(regulator) = {
    .name = "regulator",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_regulator,
    .usage = "uclass operations",
    .help =
        "list             - list UCLASS regulator devices\n"
        "regulator dev [regulator-name] - show/[set] operating regulator device\n"
        "regulator info                 - print constraints info\n"
        "regulator status [-a]          - print operating status [for all]\n"
        "regulator value [val] [-f]     - print/[set] voltage value [uV] (force)\n"
        "regulator current [val]        - print/[set] current value [uA]\n"
        "regulator mode [id]            - print/[set] operating mode id\n"
        "regulator enable               - enable the regulator output\n"
        "regulator disable              - disable the regulator output\n",
};

}  // namespace tarn
