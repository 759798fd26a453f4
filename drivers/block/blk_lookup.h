// A lookup function for the files of the block class.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

// Probes the device. If there is none with this number, returns -ENOENT if higher numbers exist, else -ENODEV, which
// ends a scan by number.
[[nodiscard]] int blk_get_desc(uclass_id id, int devnum, blk_desc **desc);

}  // namespace tarn
