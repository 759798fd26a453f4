// Simple buses: container nodes whose only job is to have the devices below them bound.
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"

namespace tarn {
namespace {

struct simple_bus_plat {
  fdt_addr_t base;  // as the children see it
  fdt_size_t size;
  fdt_addr_t target;  // as the parent sees it
};

int simple_bus_post_bind(udevice *dev) {
  u32 cells[3];
  if (!dev_read_u32_array(dev, "ranges", cells, 3))
    *uclass_plat<simple_bus_plat>(dev) = {.base = cells[0], .size = cells[2], .target = cells[1]};
  return dm_scan_fdt_dev(dev);
}

constexpr udevice_id simple_bus_ids[] = {{"simple-bus"}, {"simple-mfd"}, {}};

}  // namespace

UCLASS_DRIVER(simple_bus) = {
    .name = "simple_bus",
    .id = UCLASS_SIMPLE_BUS,
    .post_bind = simple_bus_post_bind,
    .per_device_plat_auto = sizeof(simple_bus_plat),
};

DRIVER(simple_bus) = {
    .name = "simple_bus",
    .id = UCLASS_SIMPLE_BUS,
    .of_match = simple_bus_ids,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
