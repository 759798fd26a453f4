// The class of byte-addressed non-volatile storage.
#include "drivers/core/device.h"
#include "drivers/misc/misc.h"
#include "lib/error_codes.h"

namespace tarn {

int misc_read(udevice *dev, int offset, void *buf, int size) {
  auto ops = driver_ops<misc_ops>(dev);
  return ops && ops->read ? ops->read(dev, offset, buf, size) : -ENOSYS;
}

int misc_write(udevice *dev, int offset, const void *buf, int size) {
  auto ops = driver_ops<misc_ops>(dev);
  return ops && ops->write ? ops->write(dev, offset, buf, size) : -ENOSYS;
}

UCLASS_DRIVER(misc) = {.name = "misc", .id = UCLASS_MISC, .post_bind = dm_scan_fdt_dev};

}  // namespace tarn
