// "help" and "?": the list of commands, or the usage of some.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Prints the usage of the commands named as arguments or, without any, a sorted list of the whole
// command table. An unknown name makes the result 1 but doesn't keep the others from being shown.
int do_help(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc > 1) {
    int result = 0;
    for (int i = 1; i < argc; ++i) {
      if (const cmd_tbl *cmdtp = find_cmd(argv[i])) {
        result |= cmd_usage(cmdtp);
      } else {
        printf("Unknown command '%s' - try 'help' without arguments for list of all known commands\n\n", argv[i]);
        result = 1;
      }
    }
    return result;
  }

  std::span<const cmd_tbl> table = cmd_entries();
  auto sorted = HeapPtr<const cmd_tbl *>::zeroed(table.size());
  if (!sorted) return CMD_RET_FAILURE;
  // Sorts pointers, because the table itself is constant and stays in its own order.
  for (size_t i = 0; i < table.size(); ++i) sorted[i] = &table[i];
  std::sort(sorted.get(), sorted.get() + table.size(),
            [](const cmd_tbl *a, const cmd_tbl *b) { return std::strcmp(a->name, b->name) < 0; });
  for (size_t i = 0; i < table.size(); ++i) {
    if (ctrlc()) return 1;
    // Pads names to 10 columns, so "echo" gets six spaces before the dash. Commands without a
    // usage text are left out of the list.
    if (sorted[i]->usage) printf("%-*s- %s\n", 10, sorted[i]->name, sorted[i]->usage);
  }
  return 0;
}

}  // namespace

COMMAND(help) = {
    .name = "help",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_help,
    .usage = "print command description/usage",
    .help =
        "\n\t- print brief description of all commands\n"
        "help command ...\n\t- print detailed usage of 'command'",
};

// The identifier only has to be valid C++, which "?" is not; the name to type is in `.name`.
COMMAND(question_mark) = {
    .name = "?",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_help,
    .usage = "alias for 'help'",
    .help = "",
};

}  // namespace tarn
