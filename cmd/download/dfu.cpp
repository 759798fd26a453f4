// "dfu": firmware updates, from a host at the USB port, from a package on a server or in memory.
#include "storage/dfu/dfu.h"

#include <cstring>

#include "boot/fit/update.h"
#include "cmd/memory_operand.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "download/dfu/dfu_usb.h"
#include "shell/command.h"

namespace tarn {
namespace {

int update_from_package(int argc, char *const argv[], const char *interface, const char *device) {
  ulong address = 0;
  if (argc == 3 || argc == 5) {
    if (!parse_ulong(argv[argc - 1], 16, &address) || !address) return CMD_RET_USAGE;
    if (!check_range(address, 1, memory_at(address))) return CMD_RET_FAILURE;
  }
  return update_tftp(address, interface, device) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int show_list(const char *interface, const char *device) {
  ScopeExit release{dfu_free_entities};
  if (dfu_init_env_entities(interface, device)) return CMD_RET_FAILURE;
  dfu_show_entities();
  return CMD_RET_SUCCESS;
}

int do_dfu(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  const char *interface = argc > 3 ? argv[2] : nullptr, *device = argc > 3 ? argv[3] : nullptr;
  if (!strcmp(argv[1], "tftp")) return update_from_package(argc, argv, interface, device);
  if (!strcmp(argv[argc - 1], "list")) return show_list(interface, device);
  ulong controller;
  if (!parse_ulong(argv[1], 0, &controller)) return CMD_RET_USAGE;
  return serve_dfu(int(controller), interface, device) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(dfu) = {.name = "dfu",
                .maxargs = 5,
                .cmd_rep = cmd_never_repeatable,
                .cmd = do_dfu,
                .usage = "Device Firmware Upgrade",
                .help =
                    "<USB_controller> [<interface> <dev>] [list]\n"
                    "dfu tftp [<interface> <dev>] [<addr>]"};

}  // namespace tarn
