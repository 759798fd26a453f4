// The "version" command.
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_version(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  char banner[120];
  printf("%s", display_options_get_banner(false, banner, sizeof(banner)));
  printf("%s\n%s\n", QTARN_COMPILER, QTARN_LINKER);
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(version) = {
    .name = "version",
    .maxargs = 1,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_version,
    .usage = "print monitor, compiler and linker version",
    .help = "",
};

}  // namespace tarn
