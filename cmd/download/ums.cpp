// The "ums" command: gives a USB host access to the board's disks, as a mass-storage device.
#include "download/mass_storage/ums.h"

#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_usb_mass_storage(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  ulong controller;
  if (!parse_ulong(argv[1], 0, &controller)) return CMD_RET_USAGE;
  const char *devtype = argc > 3 ? argv[2] : "mmc";
  return export_disks(int(controller), devtype, argv[argc - 1]) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(ums) = {
    .name = "ums",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_usb_mass_storage,
    .usage = "Use the UMS [USB Mass Storage]",
    .help =
        "<USB_controller> [<devtype>] <dev[:part]>  e.g. ums 0 mmc 0\n"
        "    devtype defaults to mmc",
};

}  // namespace tarn
