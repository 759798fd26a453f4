// Clocks that run at one known rate and cannot be switched: oscillators on the board.
#include "drivers/clk/clk.h"
#include "drivers/core/device_read.h"

namespace tarn {
namespace {

ulong clk_fixed_rate_get_rate(clk *clock) {
  return container_of<&clk_fixed_rate::clock>(dev_get_clk_ptr(clock->dev))->fixed_rate;
}

int always_on(clk *clock) { return 0; }

int clk_fixed_rate_of_to_plat(udevice *dev) {
  auto *fixed = plat<clk_fixed_rate>(dev);
  fixed->fixed_rate = dev_read_u32_default(dev, "clock-frequency", 0);
  fixed->clock.dev = dev;
  fixed->clock.enable_count = 0;
  fixed->clock.id = clk_provider_id(dev, 0);
  dev_set_uclass_priv(dev, &fixed->clock);
  return 0;
}

constexpr clk_ops clk_fixed_rate_ops = {
    .get_rate = clk_fixed_rate_get_rate,
    .enable = always_on,
    .disable = always_on,
};
constexpr clk_ops clk_fixed_rate_raw_ops = {.get_rate = clk_fixed_rate_get_rate};

constexpr udevice_id clk_fixed_rate_ids[] = {{"fixed-clock"}, {}};

}  // namespace

DRIVER(fixed_clock) = {
    .name = "fixed_clock",
    .id = UCLASS_CLK,
    .of_match = clk_fixed_rate_ids,
    .of_to_plat = clk_fixed_rate_of_to_plat,
    .plat_auto = sizeof(clk_fixed_rate),
    .ops = &clk_fixed_rate_ops,
    .flags = DRVF_PRE_RELOC,
};

// For code that registers a fixed clock with its own clk_fixed_rate record.
DRIVER(fixed_rate_raw_clock) = {
    .name = "fixed_rate_raw_clock",
    .id = UCLASS_CLK,
    .ops = &clk_fixed_rate_raw_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
