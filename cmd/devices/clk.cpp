// Command "clk": shows the clock tree and sets rates.
#include "drivers/clk/clk.h"

#include "common/console/console.h"
#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

// Bit n of `last_children` tells whether the ancestor n levels up is the last child of its parent.
void show_clocks(udevice *dev, int depth, u64 last_children) {
  if (clk *record = dev_get_clk_ptr(dev)) {
    ++depth;
    printf(" %-12u  %8lx  %8d        ", u32(clk_get_rate(record)), record->id, record->enable_count);
    for (int level = depth; level >= 0; --level) {
      bool last = last_children >> level & 1;
      if (level) puts(last ? "    " : "|   ");
      else puts(last ? "`-- " : "|-- ");
    }
    printf("%s\n", dev->name);
  }
  for (udevice &child : children(dev)) {
    if (device_get_uclass_id(&child) != UCLASS_CLK || device_probe(&child)) continue;
    show_clocks(&child, depth, last_children << 1 | device_is_last_sibling(&child));
  }
}

int do_clk_dump(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  printf(" Rate             Id          Usecnt      Name\n");
  printf("--------------------------------------------------\n");
  for (udevice &dev : probed_devices(UCLASS_CLK)) {
    const udevice *parent = dev_get_parent(&dev);
    bool shown_below_parent = parent && device_get_uclass_id(parent) == UCLASS_CLK;
    if (!shown_below_parent) show_clocks(&dev, -1, 0);
  }
  return CMD_RET_SUCCESS;
}

int do_clk_setfreq(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  ulong rate;
  if (argc != 3 || !parse_ulong(argv[2], 10, &rate)) return CMD_RET_USAGE;  // strict: "64M" must not become 64 Hz
  udevice *dev;
  clk *record = uclass_get_device_by_name(UCLASS_CLK, argv[1], &dev) ? nullptr : dev_get_clk_ptr(dev);
  if (!record) {
    printf("clock '%s' not found.\n", argv[1]);
    return CMD_RET_FAILURE;
  }
  ulong result = clk_set_rate(record, rate);
  if (clk_rate_is_error(result)) {
    printf("set_rate failed: %d\n", int(result));
    return CMD_RET_FAILURE;
  }
  printf("set_rate returns %u\n", u32(result));
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl clk_commands[] = {
    {.name = "dump", .cmd_rep = cmd_always_repeatable, .cmd = do_clk_dump},
    {.name = "setfreq", .cmd_rep = cmd_always_repeatable, .cmd = do_clk_setfreq},
};

int do_clk(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, clk_commands, flag, argc, argv);
}

}  // namespace

COMMAND(clk) = {
    .name = "clk",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_clk,
    .usage = "CLK sub-system",
    .help =
        "dump - Print clock frequencies\n"
        "clk setfreq [clk] [freq] - Set clock frequency",
};

}  // namespace tarn
