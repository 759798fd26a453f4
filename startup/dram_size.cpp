// Determines the size of the RAM, from its controller or else from the device tree.
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/console/log.h"
#include "devicetree/fdtdec.h"
#include "drivers/core/device.h"
#include "drivers/ram/ram.h"
#include "lib/error_codes.h"
#include "startup/run_steps.h"

namespace tarn {

constexpr phys_size_t kSmallestRam = kTextBase - kDramBase, kLargestRam = 4 * GiB;

int dram_init() {
  udevice *dev;
  int ret = uclass_get_device(UCLASS_RAM, 0, &dev);
  if (ret == -ENODEV) {
    ret = fdtdec_setup_mem_size_base();
    if (ret) return ret;
    return gd->ram_size < kSmallestRam || gd->ram_size > kLargestRam ? -EINVAL : 0;
  }
  if (ret) {
    log_err(LOGC_ARCH, "RAM init failed: %d\n", ret);
    return ret;
  }
  ram_info info{};
  ret = ram_get_info(dev, &info);
  if (!ret) gd->ram_size = info.size;
  return ret;
}

}  // namespace tarn
