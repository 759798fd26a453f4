// The class of flash memories, and of controllers to which only a flash memory can be connected.
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"

namespace tarn {

UCLASS_DRIVER(mtd) = {.name = "mtd", .id = UCLASS_MTD, .per_device_auto = sizeof(mtd_info)};

}  // namespace tarn
