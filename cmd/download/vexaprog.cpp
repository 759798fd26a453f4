// The "vexaprog" command: lets a host tool program the board's media.
#include "download/vexaprog/vexaprog.h"

#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_vexaprog(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc > 5) return CMD_RET_USAGE;
  bool usb = !strcmp(argv[1], "usb");
  if (!usb && strcmp(argv[1], "serial")) {
    log_err(LOGC_NONE, "not supported link=%s\n", argv[1]);
    return CMD_RET_USAGE;
  }
  Numbers numbers{argc, argv};
  int dev = numbers.decimal(2);
  ulong addr = numbers.hex(3, kLayoutAddress), size = numbers.hex(4);
  if (numbers.refused() || !addr) return CMD_RET_FAILURE;
  return run_vexaprog(usb ? VexaprogLink::kUsb : VexaprogLink::kSerial, dev, addr, size) ? CMD_RET_FAILURE
                                                                                         : CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(vexaprog) = {
    .name = "vexaprog",
    .maxargs = 5,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_vexaprog,
    .usage = "start communication with tools VexaFlasher",
    .help =
        "<link> <dev> [<addr>] [<size>]\n"
        "<link> = serial|usb\n"
        "<dev>  = device instance\n"
        "<addr> = address of flashlayout\n"
        "<size> = size of flashlayout (optional for image with VEXA header)",
};

}  // namespace tarn
