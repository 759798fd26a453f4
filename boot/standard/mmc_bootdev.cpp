// The boot device of each SD card or eMMC.
#include "boot/standard/bootdev.h"
#include "drivers/core/device.h"

namespace tarn {
namespace {

int mmc_bootdev_bind(udevice *dev) {
  uclass_plat<bootdev_uc_plat>(dev)->prio = BOOTDEVP_2_INTERNAL_FAST;
  return 0;
}

constexpr udevice_id mmc_bootdev_ids[] = {{"q-tarn,bootdev-mmc"}, {}};

}  // namespace

DRIVER(mmc_bootdev) = {
    .name = "mmc_bootdev",
    .id = UCLASS_BOOTDEV,
    .of_match = mmc_bootdev_ids,
    .bind = mmc_bootdev_bind,
};

BOOTDEV_HUNTER(mmc_bootdev_hunter) = {
    .prio = BOOTDEVP_2_INTERNAL_FAST,
    .uclass = UCLASS_MMC,
    .drv = DRIVER_GET(mmc_bootdev),
};

}  // namespace tarn
