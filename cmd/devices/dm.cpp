// Command "dm": shows devices, classes and drivers.
#include <cstring>

#include "drivers/core/dm_dump.h"
#include "shell/command.h"

namespace tarn {

namespace {

template <void (*dump)()>
int do_dump(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  dump();
  return CMD_RET_SUCCESS;
}

void dump_device_resources() {}  // none are tracked

int do_dump_tree(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  dm_dump_tree(argc > 1 && !strcmp(argv[1], "-s"));
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl dm_commands[] = {
    {.name = "compat", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_dump<dm_dump_driver_compat>},
    {.name = "devres", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_dump<dump_device_resources>},
    {.name = "drivers", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_dump<dm_dump_drivers>},
    {.name = "static", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_dump<dm_dump_static_driver_info>},
    {.name = "tree", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_dump_tree},
    {.name = "uclass", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_dump<dm_dump_uclass>},
};

int do_dm(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(dm_commands, flag, argc, argv, repeatable);
}

}  // namespace

COMMAND(dm) = {
    .name = "dm",
    .maxargs = 16,
    .cmd_rep = do_dm,
    .cmd = cmd_discard_repeatable,
    .usage = "Driver model low level access",
    .help =
        "compat        Dump list of drivers with compatibility strings\n"
        "dm devres        Dump list of device resources for each device\n"
        "dm drivers       Dump list of drivers with uclass and instances\n"
        "dm static        Dump list of drivers with static platform data\n"
        "dm tree [-s]     Dump tree of driver model devices (-s=sort)\n"
        "dm uclass        Dump list of instances for each uclass",
    .complete = complete_subcommand<dm_commands>,
};

}  // namespace tarn
