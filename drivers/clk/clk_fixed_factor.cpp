// Clocks derived from another one by a fixed factor: from the device tree, or registered by a clock controller.
#include "drivers/clk/clk.h"
#include "drivers/core/device_read.h"

namespace tarn {
namespace {

struct fixed_factor_plat {
  clk parent;
  uint div, mult;
};

int fixed_factor_of_to_plat(udevice *dev) {
  auto *factor = plat<fixed_factor_plat>(dev);
  if (int err = clk_get_by_index(dev, 0, &factor->parent)) return err;
  factor->div = dev_read_u32_default(dev, "clock-div", 1);
  factor->mult = dev_read_u32_default(dev, "clock-mult", 1);
  return 0;
}

ulong fixed_factor_get_rate(clk *clock) {
  auto *factor = plat<fixed_factor_plat>(clock->dev);
  ulong rate = clk_get_rate(&factor->parent);
  if (clk_rate_is_error(rate)) return rate;
  return factor->div ? rate / factor->div * factor->mult : 0;
}

ulong clk_factor_recalc_rate(clk *clock) {
  auto *factor = container_of<&clk_fixed_factor::clock>(dev_get_clk_ptr(clock->dev));
  s64 rate = clk_get_parent_rate(clock);
  if (rate < 0) return rate;
  return factor->div ? u64(rate) * factor->mult / factor->div : 0;
}

constexpr clk_ops fixed_factor_ops = {.get_rate = fixed_factor_get_rate};
constexpr udevice_id fixed_factor_ids[] = {{"fixed-factor-clock"}, {}};

}  // namespace

constinit const clk_ops ccf_clk_fixed_factor_ops = {.get_rate = clk_factor_recalc_rate};

DRIVER(clk_fixed_factor) = {
    .name = "fixed_factor_clock",
    .id = UCLASS_CLK,
    .of_match = fixed_factor_ids,
    .of_to_plat = fixed_factor_of_to_plat,
    .plat_auto = sizeof(fixed_factor_plat),
    .ops = &fixed_factor_ops,
};

DRIVER(ccf_clk_fixed_factor) = {
    .name = "ccf_clk_fixed_factor",
    .id = UCLASS_CLK,
    .ops = &ccf_clk_fixed_factor_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
