// "coninfo": the console's devices, and which of them stdin, stdout and stderr use.
#include "common/console/console.h"

#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {

namespace {

int do_coninfo(const cmd_tbl *, int, int, char *const[]) {
  puts("List of available devices\n");
  for (const stdio_dev &dev : list_range<&stdio_dev::list>(stdio_get_list())) {
    printf("|-- %s (%s%s)\n", dev.name, dev.flags & STDIO_DEV_INPUT ? "I" : "",
           dev.flags & STDIO_DEV_OUTPUT ? "O" : "");
    for (int file = 0; file < MAX_FILES; file++) {
      auto set = console_file_devices(file);
      // The result is a position in the file's set, so 0 is a match too. The loop goes on after a
      // match, as one device can serve several files.
      if (iomux_match_device(set.data(), set.size(), &dev) >= 0) printf("|   |-- %s\n", stdio_names[file]);
    }
  }
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(coninfo) = {
    .name = "coninfo",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_coninfo,
    .usage = "print console devices and information",
    .help = "",
};

}  // namespace tarn
