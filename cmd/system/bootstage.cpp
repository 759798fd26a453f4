// The "bootstage" command.
#include "common/time/bootstage.h"

#include "cmd/memory_operand.h"
#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Reports boot timing, or copies its records to and from a memory area. Stash and unstash both
// take their area from read_area, which falls back to the two constants here, and check the range
// before the address becomes a pointer. Malformed numbers give a usage error, while a refused area
// or a nonzero bootstage result gives a failure.
constexpr ulong kStashAddress = 0x87000000, kStashSize = 0x1000;

int do_report(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  bootstage_report();
  return CMD_RET_SUCCESS;
}

// Reads both arguments as hex. The outputs are written even if a number is malformed, so callers
// must test the result before using them.
bool read_area(int argc, char *const argv[], ulong *start, ulong *size) {
  Numbers numbers{argc, argv};
  *start = numbers.hex(1, kStashAddress);
  *size = numbers.hex(2, kStashSize);
  return numbers.valid();
}

// An address with all bits set means that there is no area. The default is a real address, so this
// value can only come from the command line.
bool is_defined(ulong start) {
  if (start != ~0ul) return true;
  printf("No bootstage stash area defined\n");
  return false;
}

int do_stash(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  ulong start, size;
  if (!read_area(argc, argv, &start, &size)) return CMD_RET_USAGE;
  // Stash writes to the area, hence check_target; unstash only reads it and uses check_memory.
  if (!is_defined(start) || !check_target(start, size)) return CMD_RET_FAILURE;
  return bootstage_stash(reinterpret_cast<void *>(start), int(size)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_unstash(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  ulong start, size;
  if (!read_area(argc, argv, &start, &size)) return CMD_RET_USAGE;
  if (!is_defined(start) || !check_memory(start, size)) return CMD_RET_FAILURE;
  return bootstage_unstash(reinterpret_cast<const void *>(start), int(size)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_bootstage_sub[] = {
    {.name = "report", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_report},
    {.name = "stash", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = do_stash},
    {.name = "unstash", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = do_unstash},
};

int run_bootstage(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(cmd_bootstage_sub, flag, argc, argv, repeatable);
}

}  // namespace

// The handler goes in cmd_rep because only that signature has the `repeatable` pointer, which it
// passes on to the subcommand.
COMMAND(bootstage) = {
    .name = "bootstage",
    .maxargs = 4,
    .cmd_rep = run_bootstage,
    .cmd = cmd_discard_repeatable,
    .usage = "Boot stage command",
    .help =
        " - check boot progress and timing\n"
        "report                      - Print a report\n"
        "stash [<start> [<size>]]    - Stash data into memory\n"
        "unstash [<start> [<size>]]  - Unstash data from memory",
};

}  // namespace tarn
