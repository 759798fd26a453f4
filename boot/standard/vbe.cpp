// Finding the boot methods for verified boot.
#include "boot/standard/vbe.h"

#include <string_view>

#include "drivers/core/device.h"

namespace tarn {
namespace {

int first_vbe_from(udevice **devp) {
  while (*devp && !std::string_view{(*devp)->driver->name}.starts_with("vbe")) uclass_find_next_device(devp);
  return 0;
}

}  // namespace

int vbe_find_first_device(udevice **devp) {
  *devp = nullptr;
  uclass_find_first_device(UCLASS_BOOTMETH, devp);
  return first_vbe_from(devp);
}

int vbe_find_next_device(udevice **devp) {
  uclass_find_next_device(devp);
  return first_vbe_from(devp);
}

}  // namespace tarn
