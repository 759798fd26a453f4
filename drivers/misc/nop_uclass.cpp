// The class of devices that offer no service: they only contain others, or do all their work when bound or probed.
#include "drivers/core/device.h"

namespace tarn {

UCLASS_DRIVER(nop) = {.name = "nop", .id = UCLASS_NOP};

}  // namespace tarn
