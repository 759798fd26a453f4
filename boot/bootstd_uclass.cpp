// Standard boot: its devices are bound at the end of the driver model's start-up scan.
#include "boot/bootdev.h"
#include "drivers/core/device.h"

namespace tarn {

// No boot methods yet: nothing to bind.
int dm_scan_other(bool pre_reloc_only) { return 0; }
int bootdev_setup_for_sibling_blk(udevice *blk, const char *drv_name) { return 0; }

}  // namespace tarn
