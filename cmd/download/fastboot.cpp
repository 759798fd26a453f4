// The "fastboot" command.
#include "download/fastboot/fastboot.h"

#include <cstring>

#include "cmd/memory_operand.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Reads the options before the operands. Returns false if one is unknown, or its value is missing or invalid.
bool read_options(int *argc, char *const **argv, ulong *address, ulong *size) {
  for (; *argc > 1 && *(*argv)[1] == '-'; --*argc, ++*argv) {
    for (const char *option = (*argv)[1] + 1; *option; option++) {
      ulong *value = *option == 'l' ? address : *option == 's' ? size : nullptr;
      if (!value || *argc < 3) return false;
      --*argc;
      ++*argv;
      if (!parse_ulong((*argv)[1], 16, value)) return false;
    }
  }
  return true;
}

int refuse(const char *reason, int result) {
  log_err(LOGC_NONE, "%s\n", reason);
  return result;
}

int do_fastboot(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  ulong address = 0, size = 0, controller;
  if (!read_options(&argc, &argv, &address, &size) || size > UINT32_MAX) return CMD_RET_USAGE;
  if (argc < 2) return refuse("Error: Incorrect USB controller index", CMD_RET_USAGE);
  if (!strcmp(argv[1], "udp")) return refuse("Fastboot UDP not enabled", CMD_RET_FAILURE);
  if (!strcmp(argv[1], "tcp")) return refuse("Fastboot TCP not enabled", CMD_RET_FAILURE);
  if (!strcmp(argv[1], "usb")) {
    argc--;
    argv++;
  }
  if (argc < 2) return CMD_RET_USAGE;
  if (!parse_ulong(argv[1], 0, &controller)) return refuse("Error: Wrong USB controller index format", CMD_RET_FAILURE);

  fastboot_init(address, u32(size));
  if (!check_target(address ? address : FASTBOOT_BUF_ADDR, fastboot_buffer_size())) return CMD_RET_FAILURE;
  return run_fastboot(int(controller)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(fastboot) = {
    .name = "fastboot",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_fastboot,
    .usage = "run as a fastboot usb or udp device",
    .help =
        "[-l addr] [-s size] usb <controller> | udp\n"
        "\taddr - address of buffer used during data transfers (0x89800000)\n"
        "\tsize - size of buffer used during data transfers (0x2000000)",
};

}  // namespace tarn
