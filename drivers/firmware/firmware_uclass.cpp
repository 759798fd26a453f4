// The class of interfaces to resident firmware.
#include "drivers/core/device.h"

namespace tarn {

UCLASS_DRIVER(firmware) = {.name = "firmware", .id = UCLASS_FIRMWARE, .post_bind = dm_scan_fdt_dev};

}  // namespace tarn
