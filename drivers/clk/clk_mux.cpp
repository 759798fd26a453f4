// Clocks that choose one of several parents by a register field.
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "drivers/clk/clk_provider.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

u32 value_of_parent(const clk_mux *mux, uint index) {
  if (mux->table) return mux->table[index];
  u32 value = mux->flags & CLK_MUX_ONE_HOT ? 1u << index : index;
  return mux->flags & CLK_MUX_FROM_ONE ? value + 1 : value;
}

int parent_of_value(const clk_mux *mux, u32 value) {
  if (mux->table) {
    for (int i = 0; i < mux->num_parents; ++i)
      if (mux->table[i] == value) return i;
    return -EINVAL;
  }
  if (value && mux->flags & CLK_MUX_ONE_HOT) value = std::countr_zero(value);
  if (value && mux->flags & CLK_MUX_FROM_ONE) --value;
  return value < mux->num_parents ? int(value) : -EINVAL;
}

int clk_mux_set_parent(clk *clock, clk *parent) {
  const clk_mux *mux = container_of<&clk_mux::clock>(clock);
  for (int i = 0; parent && i < mux->num_parents; ++i) {
    if (strcmp(parent->dev->name, mux->parent_names[i])) continue;
    clk_write_field(mux->reg, mux->mask, mux->shift, value_of_parent(mux, i), mux->flags & CLK_MUX_HIGH_MASK);
    return 0;
  }
  log_err(UCLASS_CLK, "Could not fetch index\n");
  return -EINVAL;
}

}  // namespace

int clk_mux_get_parent(const clk_mux *mux) { return parent_of_value(mux, readl(mux->reg) >> mux->shift & mux->mask); }

constinit const clk_ops clk_mux_ops = {.get_rate = clk_generic_get_rate, .set_parent = clk_mux_set_parent};

DRIVER(ccf_clk_mux) = {
    .name = "ccf_clk_mux",
    .id = UCLASS_CLK,
    .ops = &clk_mux_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
