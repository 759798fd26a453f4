// The class of flash memories and of the controllers that only such a memory can hang on.
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"

namespace tarn {

UCLASS_DRIVER(mtd) = {.name = "mtd", .id = UCLASS_MTD, .per_device_auto = sizeof(mtd_info)};

}  // namespace tarn
