// Finding devices by the label that the device tree gives them.
#pragma once

#include <cstring>

#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

// Finds and probes the first device of the class with this label in its platform data `Plat`. Returns -ENODEV if there
// is none.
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
