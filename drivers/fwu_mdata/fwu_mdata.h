// The class of devices that store the metadata of firmware updates, in two copies.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

// These return 0 or a negative error. `primary` selects the copy.
struct fwu_mdata_ops {
  int (*read_mdata)(udevice *dev, void *mdata, bool primary, u32 size);
  int (*write_mdata)(udevice *dev, const void *mdata, bool primary, u32 size);
};

[[nodiscard]] int fwu_read_mdata(udevice *dev, void *mdata, bool primary, u32 size);
[[nodiscard]] int fwu_write_mdata(udevice *dev, const void *mdata, bool primary, u32 size);

}  // namespace tarn
