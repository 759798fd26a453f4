// "dfu": firmware updates, from a package on a server or in memory. There is no USB device controller yet to receive
// them from a host.
#include <cstring>

#include "boot/fit/update.h"
#include "cmd/memory_operand.h"
#include "common/text/format.h"
#include "drivers/usb/usb.h"
#include "shell/command.h"

namespace tarn {

int do_dfu(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (strcmp(argv[1], "tftp")) {
    printf("There is no USB device controller\n");
    return CMD_RET_FAILURE;
  }
  const char *interface = argc > 3 ? argv[2] : nullptr, *device = argc > 3 ? argv[3] : nullptr;
  ulong address = 0;
  if (argc == 3 || argc == 5) {
    char *end;
    address = hextoul(argv[argc - 1], &end);
    if (*end || !address) return CMD_RET_USAGE;
    if (!check_ram(address, 1)) return CMD_RET_FAILURE;
  }
  return update_tftp(address, interface, device) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

COMMAND(dfu) = {.name = "dfu",
                .maxargs = 5,
                .cmd_rep = cmd_never_repeatable,
                .cmd = do_dfu,
                .usage = "Device Firmware Upgrade",
                .help =
                    "<USB_controller> [<interface> <dev>] [list]\n"
                    "dfu tftp [<interface> <dev>] [<addr>]"};

}  // namespace tarn
