// "bootflow": finds what can be booted, and boots it.
#include "boot/standard/bootflow.h"

#include "boot/standard/bootstd.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Searches for systems that can be booted and tries them one after another until one takes over,
// the user interrupts or the search ends. The iterator keeps the position of the search between
// bootflow_scan_first() and bootflow_scan_next(), while bflow holds the system found last and is
// freed before the next is looked for. The constant limits the number of attempts, so that the
// loop ends even if the search never does.
constexpr int kMostSteps = 1000;

int do_bootflow_scan(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc > 1 && *argv[1] == '-') {
    printf("Flags not supported: enable CONFIG_BOOTSTD_FULL\n");
    return CMD_RET_USAGE;
  }
  bootstd_priv *std;
  if (bootstd_get_priv(&std)) return CMD_RET_FAILURE;

  bootflow_iter iter;
  bootflow bflow{};
  int error = bootflow_scan_first(&iter, true, &bflow);
  // Set up before the error is looked at, so the iterator is released after a failed search too.
  ScopeExit release{[&] { bootflow_iter_uninit(&iter); }};
  if (error) {
    const char *next_step = " on the media in boot_targets; to search all media, first run \"setenv boot_targets\"";
    // The hint makes sense only if the search was limited by a list of labels.
    printf("No system found%s\n", iter.labels ? next_step : "");
  }
  for (int step = 0; step < kMostSteps && !error; step++) {
    (void)bootflow_run_boot(&iter, &bflow);  // if it returns, the next system is tried
    bootflow_free(&bflow);
    // Tested after the attempt, so an interruption during a boot that returns also stops the
    // search for further systems.
    if (had_ctrlc()) break;
    error = bootflow_scan_next(&iter, &bflow);
  }
  return CMD_RET_SUCCESS;
}

constinit const cmd_tbl bootflow_subcommands[] = {
    {.name = "scan", .maxargs = 3, .cmd_rep = cmd_always_repeatable, .cmd = do_bootflow_scan},
};

int run_bootflow(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(bootflow_subcommands, flag, argc, argv, repeatable);
}

}  // namespace

COMMAND(bootflow) = {.name = "bootflow",
                     .maxargs = 16,
                     .cmd_rep = run_bootflow,
                     .cmd = cmd_discard_repeatable,
                     .usage = "Boot flows",
                     .help = "scan - boot first available bootflow\n",
                     .complete = complete_subcommand<bootflow_subcommands>};

}  // namespace tarn
