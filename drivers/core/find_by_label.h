// Devices that people know by the label on the board.
#pragma once

#include <cstring>

#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

// The first device of the class whose platform data `Plat` carries this label, probed. -ENODEV when there is none.
template <class Plat>
[[nodiscard]] int get_device_by_label(uclass_id id, const char *label, udevice **devp) {
  uclass *uc;
  if (int error = uclass_get(id, &uc)) return error;
  for (udevice &dev : devices(uc)) {
    const char *own = uclass_plat<Plat>(&dev)->label;
    if (!own || strcmp(own, label)) continue;
    *devp = &dev;
    return device_probe(&dev);
  }
  return -ENODEV;
}

}  // namespace tarn
