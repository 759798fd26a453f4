// The SoC's system controller: its registers are shared by many drivers through the system-controller class.
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/soc/soc.h"

namespace tarn {
namespace {

int vexor_syscon_probe(udevice *dev) {
  // The registers are accessible even if the node doesn't list their clocks.
  clk_bulk clocks;
  if (!clk_get_bulk(dev, &clocks)) (void)clk_enable_bulk(&clocks);
  return 0;
}

constexpr udevice_id vexor_syscon_ids[] = {
    {"zq,vexor157-syscfg", kSystemController},
    {"zq,vexor25-syscfg", kSystemController},
    {},
};

}  // namespace

DRIVER(vexorp_syscon) = {
    .name = "vexorp_syscon",
    .id = UCLASS_SYSCON,
    .of_match = vexor_syscon_ids,
    .bind = dm_scan_fdt_dev,
    .probe = vexor_syscon_probe,
};

}  // namespace tarn
