// The class of devices that only hold others or act by being bound: they offer no service.
#include "drivers/core/device.h"

namespace tarn {

UCLASS_DRIVER(nop) = {.name = "nop", .id = UCLASS_NOP};

}  // namespace tarn
