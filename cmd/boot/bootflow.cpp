// "bootflow": finds what can be booted, shows it, and boots it.
#include "boot/standard/bootflow.h"

#include <iterator>

#include "boot/standard/bootstd.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

constexpr int kMostSteps = 1000;

constexpr const char *kStates[] = {"base", "media", "part", "fs", "file", "ready"};

// How far the search came tells what was missing.
const char *reason(const bootflow &bflow) {
  if (bflow.err == -EPROTONOSUPPORT) return "the method does not suit the device";
  if (bflow.err == -E2BIG) return "the boot file is too large";
  if (bflow.err == -ENOMEM) return "out of memory";
  switch (bflow.state) {
    case BOOTFLOWST_BASE: return "nothing to boot there";
    case BOOTFLOWST_MEDIA:
      if (!bflow.part) return "the method needs a partition";
      return bflow.err == -EINVAL ? "not marked as bootable" : "no such partition";
    case BOOTFLOWST_PART: return "no known file system";
    case BOOTFLOWST_FS: return "no boot file";
    default: return "the boot file cannot be used";
  }
}

// Places that don't exist and methods that are meant for other devices only fill the screen. But a medium ought to have
// a first partition.
bool is_noise(const bootflow &bflow) {
  if (bflow.err == -EPROTONOSUPPORT) return true;
  bool has_no_partition = bflow.state == BOOTFLOWST_MEDIA && bflow.part == 1;
  return bflow.err && bflow.err != -EINVAL && bflow.state <= BOOTFLOWST_MEDIA && !has_no_partition;
}

void show_header() {
  printf("Seq  Method       State   Uclass    Part  Name                      Filename\n");
  printf("---  -----------  ------  --------  ----  ------------------------  ----------------\n");
}

void show(int number, const bootflow &bflow, bool errors) {
  const char *medium = bflow.dev ? dev_get_uclass_name(dev_get_parent(bflow.dev)) : "(none)";
  printf("%3x  %-11s  %-6s  %-8s  %4x  %-25s %s\n", number, bflow.method->name, kStates[bflow.state], medium,
         bflow.part, bflow.name ? bflow.name : "", bflow.fname ? bflow.fname : "");
  if (errors && bflow.err) printf("     ** %s, err=%d\n", reason(bflow), bflow.err);
}

struct Options {
  bool all = false, boot = false, errors = false, list = false;
  bool hunt = true;
};

bool read_options(int argc, char *const argv[], Options &options) {
  if (argc < 2) options.boot = true;
  for (int i = 1; i < argc; i++) {
    if (argv[i][0] != '-') return false;
    for (const char *option = argv[i] + 1; *option; option++) {
      switch (*option) {
        case 'a': options.all = true; break;
        case 'b': options.boot = true; break;
        case 'e': options.errors = true; break;
        case 'l': options.list = true; break;
        case 'H': options.hunt = false; break;
        default: return false;
      }
    }
  }
  return true;
}

int do_bootflow_scan(const cmd_tbl *, int, int argc, char *const argv[]) {
  Options options;
  if (!read_options(argc, argv, options)) return CMD_RET_USAGE;
  bootstd_priv *std;
  if (bootstd_get_priv(&std)) return CMD_RET_FAILURE;
  bootstd_clear_glob();

  int flags = (options.hunt ? BOOTFLOWIF_HUNT : 0) | (options.all || options.errors ? BOOTFLOWIF_ALL : 0) |
              (options.list ? BOOTFLOWIF_SHOW : 0);
  bootflow_iter iter;
  bootflow bflow{};
  int found = 0, number = 0;
  if (options.list) show_header();
  int error = bootflow_scan_first(nullptr, nullptr, &iter, flags, &bflow);
  ScopeExit release{[&] { bootflow_iter_uninit(&iter); }};
  for (int step = 0; step < kMostSteps && error != -ENODEV; step++) {
    bflow.err = error;
    if (is_noise(bflow) && !options.all) {
      bootflow_free(&bflow);
    } else {
      if (bootdev_add_bootflow(&bflow)) {
        bootflow_free(&bflow);
        printf("Out of memory\n");
        return CMD_RET_FAILURE;
      }
      if (options.list) show(number, bflow, options.errors);
      number++;
      found += !error;
      if (!error && options.boot) bootflow_run_boot(&iter, &bflow);
    }
    if (had_ctrlc()) break;
    error = bootflow_scan_next(&iter, &bflow);
  }
  if (options.list) printf("(%d bootflow%s, %d valid)\n", number, number == 1 ? "" : "s", found);
  return CMD_RET_SUCCESS;
}

int do_bootflow_list(const cmd_tbl *, int, int argc, char *const argv[]) {
  Options options;
  if (argc > 1 && !read_options(argc, argv, options)) return CMD_RET_USAGE;
  bootstd_priv *std;
  if (bootstd_get_priv(&std)) return CMD_RET_FAILURE;
  show_header();
  int number = 0;
  for (const bootflow &bflow : list_range<&bootflow::glob_node>(&std->glob_head)) show(number++, bflow, options.errors);
  return CMD_RET_SUCCESS;
}

constinit const cmd_tbl bootflow_subcommands[] = {
    {.name = "scan", .maxargs = 6, .cmd_rep = cmd_always_repeatable, .cmd = do_bootflow_scan},
    {.name = "list", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_bootflow_list},
};

int run_bootflow(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(bootflow_subcommands, flag, argc, argv, repeatable);
}

int complete_bootflow(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]) {
  return complete_subcmdv(bootflow_subcommands, std::size(bootflow_subcommands), argc, argv, last_char, maxv, cmdv);
}

}  // namespace

COMMAND(bootflow) = {.name = "bootflow",
                     .maxargs = 16,
                     .cmd_rep = run_bootflow,
                     .cmd = cmd_discard_repeatable,
                     .usage = "Boot flows",
                     .help =
                         "scan - boot first available bootflow\n"
                         "bootflow scan -[ablHe] - choose what to do with what is found: -l list it,\n"
                         "\t-b boot it, -e also take what was passed over and tell why, -a everything tried,\n"
                         "\t-H don't start further media\n"
                         "bootflow list [-e] - show what the last scan found",
                     .complete = complete_bootflow};

}  // namespace tarn
