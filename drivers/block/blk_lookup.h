// Lookup within the block class that its own files share.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

// Probes the device. Without one of that number the result tells whether higher numbers exist: -ENOENT, else -ENODEV,
// which ends a scan by number.
[[nodiscard]] int blk_get_desc(uclass_id id, int devnum, blk_desc **desc);

}  // namespace tarn
