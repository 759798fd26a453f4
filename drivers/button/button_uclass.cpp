// The class of push-buttons.
#include "drivers/button/button.h"
#include "drivers/core/find_by_label.h"

namespace tarn {

int button_get_by_label(const char *label, udevice **devp) {
  return get_device_by_label<button_uc_plat>(UCLASS_BUTTON, label, devp);
}

int button_get_state(udevice *dev) {
  auto ops = driver_ops<button_ops>(dev);
  return ops->get_state ? ops->get_state(dev) : -ENOSYS;
}

UCLASS_DRIVER(button) = {
    .name = "button",
    .id = UCLASS_BUTTON,
    .per_device_plat_auto = sizeof(button_uc_plat),
};

}  // namespace tarn
