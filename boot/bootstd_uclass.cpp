// Standard boot: its devices are bound at the end of the driver model's start-up scan.
#include "drivers/core/device.h"

namespace tarn {

// No boot methods yet: nothing to bind.
int dm_scan_other(bool pre_reloc_only) { return 0; }

}  // namespace tarn
