// The "bootstage" command.
#include "common/time/bootstage.h"

#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr ulong kStashAddress = 0x87000000, kStashSize = 0x1000, kPage = 0x1000;

int do_report(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  bootstage_report();
  return CMD_RET_SUCCESS;
}

bool parse_argument(int argc, char *const argv[], int index, ulong *value) {
  if (argc <= index) return true;
  char *end;
  *value = hextoul(argv[index], &end);
  return *argv[index] && !*end;
}

bool is_accessible(ulong start, int size) {
  if (!mmu_status()) return true;
  if (!mmu_is_mapped(start)) return false;
  if (size <= 0) return true;
  for (ulong page = align_down(start, kPage); page < start + size; page += kPage)
    if (!mmu_is_mapped(page)) return false;
  return true;
}

int do_stash(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  ulong start = kStashAddress, size = kStashSize;
  if (!parse_argument(argc, argv, 1, &start) || !parse_argument(argc, argv, 2, &size)) return CMD_RET_USAGE;
  if (start == ~0ul || !is_accessible(start, int(size))) {
    printf("No bootstage stash area defined\n");
    return CMD_RET_FAILURE;
  }
  void *area = reinterpret_cast<void *>(start);
  int result = !strcmp(cmdtp->name, "stash") ? bootstage_stash(area, int(size)) : bootstage_unstash(area, int(size));
  return result ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_bootstage_sub[] = {
    {.name = "report", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_report},
    {.name = "stash", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = do_stash},
    {.name = "unstash", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = do_stash},
};

int run_bootstage(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(cmd_bootstage_sub, flag, argc, argv, repeatable);
}

}  // namespace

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
