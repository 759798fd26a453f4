// "cyclic": shows the periodic functions and registers one for demonstration.
#include "common/time/cyclic.h"

#include <algorithm>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

// Lists the registered cyclic functions with their CPU time and rate, and can register a demo that
// just waits on each call. The demo's delay lives on the heap, because cyclic_demo reads it
// through `ctx` long after the command has returned.
void cyclic_demo(void *ctx) { udelay(*static_cast<const uint *>(ctx)); }

int do_cyclic_demo(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  // Negative input becomes 0 before the conversion to unsigned, where -1 would turn into
  // 4294967295.
  const uint cycle_ms = uint(std::max(0l, leading_number(argv[1]))),
             delay = uint(std::max(0l, leading_number(argv[2])));

  auto delay_us = HeapPtr<uint>::zeroed();
  if (!delay_us) {
    printf("out of memory\n");
    return CMD_RET_FAILURE;
  }
  *delay_us = delay;
  // The period is passed in microseconds, so 10 ms becomes 10000.
  if (!cyclic_register(cyclic_demo, cycle_ms * 1000, "cyclic_demo", delay_us.get())) {
    printf("Registering of cyclic_demo failed\n");
    return CMD_RET_FAILURE;
  }
  // Gives up ownership only once registration has succeeded. Freeing the value after that would
  // leave cyclic_demo with a dangling pointer; on the failure path above, the HeapPtr still frees
  // it.
  delay_us.release();
  printf("Registered function \"%s\" to be executed all %dms\n", "cyclic_demo", cycle_ms);
  return CMD_RET_SUCCESS;
}

int do_cyclic_list(const cmd_tbl *, int, int, char *const[]) {
  for (hlist_node *node = cyclic_get_list()->first; node; node = node->next) {
    const cyclic_info *cyclic = container_of<&cyclic_info::list>(node);
    u64 registered_us = timer_get_us() - cyclic->start_time_us;
    // Runs per second times 100, in integers: 1,000,000 us times 100 is the factor. 25 runs in
    // 2,000,000 us give 1250, printed as 12.50. The test avoids a division by zero if no time has
    // passed.
    u64 hundredths = registered_us ? cyclic->run_cnt * 100'000'000 / registered_us : 0;
    printf("function: %s, cpu-time: %lld us, frequency: %lld.%02d times/s\n", cyclic->name, cyclic->cpu_time_us,
           hundredths / 100, int(hundredths % 100));
  }
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl cyclic_subcmds[] = {
    {.name = "demo", .maxargs = 3, .cmd_rep = cmd_always_repeatable, .cmd = do_cyclic_demo},
    {.name = "list", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_cyclic_list},
};

int do_cyclic(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(cyclic_subcmds, flag, argc, argv, repeatable);
}

}  // namespace

COMMAND(cyclic) = {
    .name = "cyclic",
    .maxargs = 16,
    .cmd_rep = do_cyclic,
    .cmd = cmd_discard_repeatable,
    .usage = "Cyclic",
    .help =
        "demo <cycletime_ms> <delay_us> - register cyclic demo function\n"
        "cyclic list - list cyclic functions\n",
    .complete = complete_subcommand<cyclic_subcmds>,
};

}  // namespace tarn
