// System controllers: devices that own the register map of a block which several drivers use. Maps are returned as a
// pointer or an error pointer.
#pragma once

#include "drivers/core/regmap.h"

namespace tarn {

struct syscon_uc_info {
  struct regmap *regmap;
};

regmap *syscon_get_regmap(udevice *dev);
regmap *syscon_regmap_lookup_by_phandle(udevice *dev, const char *name);
[[nodiscard]] int syscon_get_by_driver_data(ulong driver_data, udevice **devp);
regmap *syscon_get_regmap_by_driver_data(ulong driver_data);
void *syscon_get_first_range(ulong driver_data);
[[nodiscard]] int syscon_probe_by_ofnode(ofnode node, udevice **devp);

}  // namespace tarn
