// The class of random-number devices.
#include "device.h"
#include "error_codes.h"
#include "rng.h"

namespace tarn {

int dm_rng_read(udevice *dev, void *buffer, size_t size) {
  auto ops = driver_ops<dm_rng_ops>(dev);
  return ops && ops->read ? ops->read(dev, buffer, size) : -ENOSYS;
}

UCLASS_DRIVER(rng) = {.name = "rng", .id = UCLASS_RNG};

}  // namespace tarn
