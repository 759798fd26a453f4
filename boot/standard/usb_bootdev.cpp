// The boot device of each USB disk. The bus is only started when nothing faster has a system.
#include "boot/standard/bootdev.h"
#include "drivers/core/device.h"
#include "drivers/usb/host/usb_host.h"

namespace tarn {
namespace {

int usb_bootdev_bind(udevice *dev) {
  uclass_plat<bootdev_uc_plat>(dev)->prio = BOOTDEVP_5_SCAN_SLOW;
  return 0;
}

int usb_bootdev_hunt(const bootdev_hunter *) { return usb_started ? 0 : usb_init(); }

constexpr udevice_id kCompatible[] = {{"q-tarn,bootdev-usb"}, {}};

}  // namespace

DRIVER(usb_bootdev) = {
    .name = "usb_bootdev",
    .id = UCLASS_BOOTDEV,
    .of_match = kCompatible,
    .bind = usb_bootdev_bind,
};

BOOTDEV_HUNTER(usb_bootdev_hunter) = {
    .prio = BOOTDEVP_5_SCAN_SLOW,
    .uclass = UCLASS_USB,
    .drv = DRIVER_GET(usb_bootdev),
    .hunt = usb_bootdev_hunt,
};

}  // namespace tarn
