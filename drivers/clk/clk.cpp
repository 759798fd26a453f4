// Clocks that are devices of their own, each the child of the clock that feeds it.
#include "drivers/clk/clk.h"

#include "common/console/log.h"
#include "drivers/clk/clk_provider.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {

int clk_register_below(clk *clock, const driver *drv, const char *name, udevice *parent) {
  if (int err = device_bind(parent, drv, name, nullptr, ofnode_null(), &clock->dev)) {
    log_err(UCLASS_CLK, "%s: CLK: %s driver bind error [%d]!\n", "clk_register", name, err);
    return err;
  }
  clock->enable_count = 0;
  dev_set_uclass_priv(clock->dev, clock);
  return 0;
}

int clk_register(clk *clock, const char *drv_name, const char *name, const char *parent_name) {
  udevice *parent;
  if (uclass_get_device_by_name(UCLASS_CLK, parent_name, &parent)) {
    log_err(UCLASS_CLK, "%s: failed to get %s device (parent of %s)\n", __func__, parent_name, name);
    parent = nullptr;
  }
  const driver *drv = lists_driver_lookup_name(drv_name);
  if (!drv) {
    log_err(UCLASS_CLK, "%s: %s is not a valid driver name\n", __func__, drv_name);
    return -ENOENT;
  }
  return clk_register_below(clock, drv, name, parent);
}

const char *clk_hw_get_name(const clk *clock) { return clock->dev->name; }

bool clk_dev_binded(const clk *clock) { return clock->dev && clock->dev->flags_ & DEVF_BOUND; }

void clk_write_field(ulong reg, u32 mask, uint shift, u32 value, bool high_mask) {
  u32 others = high_mask ? mask << (shift + 16) : readl(reg) & ~(mask << shift);
  writel(others | value << shift, reg);
}

}  // namespace tarn
