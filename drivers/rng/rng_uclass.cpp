// The class of random-number devices.
#include "drivers/core/device.h"
#include "drivers/rng/rng.h"
#include "lib/error_codes.h"

namespace tarn {

// Passes the driver's result through unchanged; a device without operations or a read hook gives
// -ENOSYS.
int dm_rng_read(udevice *dev, void *buffer, size_t size) {
  auto ops = driver_ops<dm_rng_ops>(dev);
  return ops && ops->read ? ops->read(dev, buffer, size) : -ENOSYS;
}

UCLASS_DRIVER(rng) = {.name = "rng", .id = UCLASS_RNG};

}  // namespace tarn
