// What a device's class contributes to binding, probing and removing it.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

[[nodiscard]] int uclass_bind_device(udevice *dev);
[[nodiscard]] int uclass_pre_unbind_device(udevice *dev);
[[nodiscard]] int uclass_unbind_device(udevice *dev);
[[nodiscard]] int uclass_pre_probe_device(udevice *dev);
[[nodiscard]] int uclass_post_probe_device(udevice *dev);
[[nodiscard]] int uclass_pre_remove_device(udevice *dev);
int uclass_find_next_free_seq(uclass *uc);

// The sizes of the data that a parent attaches to its children: set by its driver or, if that has none, by its class.
inline int child_priv_size(const udevice *parent) {
  return parent->driver->per_child_auto ?: parent->uclass->uc_drv->per_child_auto;
}
inline int child_plat_size(const udevice *parent) {
  return parent->driver->per_child_plat_auto ?: parent->uclass->uc_drv->per_child_plat_auto;
}

[[nodiscard]] inline int call_hook(int (*hook)(udevice *dev), udevice *dev) { return hook ? hook(dev) : 0; }

}  // namespace tarn
