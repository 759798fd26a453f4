// The reset and clock controller is one node for two devices: this driver binds a provider of clocks and one of resets.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int vexa_rcc_bind(udevice *dev) {
  for (const char *name : {"vexor25_clk", "vexor25_reset"}) {
    const driver *drv = lists_driver_lookup_name(name);
    if (!drv) {
      dev_err(dev, "Cannot find driver '%s'\n", name);
      return -ENOENT;
    }
    if (int err = device_bind(dev, drv, dev->name, nullptr, dev_ofnode(dev), nullptr)) return err;
  }
  return 0;
}

constexpr udevice_id vexa_rcc_ids[] = {{"zq,vexor25-rcc"}, {}};

}  // namespace

DRIVER(vexa_rcc) = {.name = "vexa-rcc", .id = UCLASS_NOP, .of_match = vexa_rcc_ids, .bind = vexa_rcc_bind};

}  // namespace tarn
