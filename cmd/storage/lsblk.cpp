// "lsblk": the drivers of block devices, each with its devices.
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_lsblk(const cmd_tbl *, int, int, char *const[]) {
  uclass *uc;
  if (uclass_get(UCLASS_BLK, &uc)) {
    printf("Could not get BLK uclass.\n");
    return CMD_RET_FAILURE;
  }
  printf("Block Driver          Devices\n");
  printf("-----------------------------\n");
  for (const driver &drv : driver_entries()) {
    if (drv.id != UCLASS_BLK) continue;
    printf("%-20.20s", drv.name);
    char separator = ':';
    for (const udevice &dev : devices(uc)) {
      if (dev.driver != &drv) continue;
      const auto *desc = uclass_plat<blk_desc>(&dev);
      printf("%c %s %u", separator, blk_get_uclass_name(desc->uclass_id), desc->devnum);
      separator = ',';
    }
    puts(separator == ':' ? ": <none>\n" : "\n");
  }
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(lsblk) = {
    .name = "lsblk",
    .maxargs = 1,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_lsblk,
    .usage = "list block drivers and devices",
    .help = "- display list of block device drivers and attached block devices",
};

}  // namespace tarn
