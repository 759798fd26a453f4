// The class of devices that store the metadata of firmware updates.
#include "drivers/core/device.h"
#include "drivers/fwu_mdata/fwu_mdata.h"
#include "lib/error_codes.h"

namespace tarn {

int fwu_read_mdata(udevice *dev, void *mdata, bool primary, u32 size) {
  auto ops = driver_ops<fwu_mdata_ops>(dev);
  return ops->read_mdata ? ops->read_mdata(dev, mdata, primary, size) : -ENOSYS;
}

int fwu_write_mdata(udevice *dev, const void *mdata, bool primary, u32 size) {
  auto ops = driver_ops<fwu_mdata_ops>(dev);
  return ops->write_mdata ? ops->write_mdata(dev, mdata, primary, size) : -ENOSYS;
}

UCLASS_DRIVER(fwu_mdata) = {.name = "fwu-mdata", .id = UCLASS_FWU_MDATA};

}  // namespace tarn
