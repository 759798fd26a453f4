// The class of memory controllers.
#include "drivers/core/device.h"
#include "drivers/ram/ram.h"
#include "lib/error_codes.h"

namespace tarn {

int ram_get_info(udevice *dev, ram_info *info) {
  const ram_ops *ops = driver_ops<ram_ops>(dev);
  return ops && ops->get_info ? ops->get_info(dev, info) : -ENOSYS;
}

UCLASS_DRIVER(ram) = {.name = "ram", .id = UCLASS_RAM};

}  // namespace tarn
