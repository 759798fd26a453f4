// Block devices. No driver provides one yet, so every lookup reports an absent device.
#include "drivers/block/blk.h"
#include "lib/error_codes.h"
#include "lib/text/format.h"

namespace tarn {

blk_desc *blk_get_dev(const char *ifname, int devnum) { return nullptr; }

int blk_get_device_by_str(const char *ifname, const char *dev_str, blk_desc **desc) {
  printf("** Bad device specification %s %s **\n", ifname, dev_str ? dev_str : "");
  return -ENODEV;
}

int blk_get_from_parent(udevice *parent, udevice **devp) { return -ENODEV; }
int blk_find_device(uclass_id id, int devnum, udevice **devp) { return -ENODEV; }
int blk_select_hwpart_devnum(uclass_id id, int devnum, int hwpart) { return -ENODEV; }

ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t count, void *buffer) { return 0; }
ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t count, const void *buffer) { return 0; }
ulong blk_derase(blk_desc *desc, lbaint_t start, lbaint_t count) { return 0; }

}  // namespace tarn
