// The "timer" command, a stopwatch.
#include <cstring>

#include "common/text/format.h"
#include "common/time/timing.h"
#include "shell/command.h"

namespace tarn {
namespace {

ulong reference;

int do_timer(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  if (!strcmp(argv[1], "start")) reference = get_timer(0);
  if (!strcmp(argv[1], "get")) {
    ulong elapsed = get_timer(reference);
    printf("%ld.%03d\n", elapsed / 1000, int(elapsed % 1000));
  }
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(timer) = {
    .name = "timer",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_timer,
    .usage = "access the system timer",
    .help = "start - Reset the timer reference.\ntimer get   - Print the time since 'start'.",
};

}  // namespace tarn
