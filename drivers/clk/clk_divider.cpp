// Clocks that divide their parent's rate by a divisor in a register field.
#include <bit>

#include "common/text/format.h"
#include "drivers/clk/clk_provider.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

clk_divider *record(clk *clock) { return container_of<&clk_divider::clock>(clock); }

u32 field_mask(const clk_divider *divider) { return (1u << divider->width) - 1; }

uint divisor_of(const clk_divider *divider, u32 field) {
  if (divider->flags & CLK_DIVIDER_DIRECT) return field;
  if (divider->flags & CLK_DIVIDER_EXPONENT) return field < 32 ? 1u << field : 0;
  if (divider->flags & CLK_DIVIDER_ZERO_IS_MAX) return field ?: field_mask(divider) + 1;
  if (!divider->table) return field + 1;
  for (const clk_div_table *row = divider->table; row->div; ++row)
    if (row->val == field) return row->div;
  return 0;
}

// Returns the field's value for a divisor, -EINVAL if the divider doesn't support it.
s64 field_for(const clk_divider *divider, u64 divisor) {
  if (divider->flags & CLK_DIVIDER_DIRECT) return divisor;
  if (divider->flags & CLK_DIVIDER_EXPONENT) return std::has_single_bit(divisor) ? std::countr_zero(divisor) : -EINVAL;
  if (divider->flags & CLK_DIVIDER_ZERO_IS_MAX) return divisor == u64{field_mask(divider)} + 1 ? 0 : divisor;
  if (!divider->table) return divisor - 1;
  for (const clk_div_table *row = divider->table; row->div; ++row)
    if (row->div == divisor) return row->val;
  return -EINVAL;
}

ulong clk_divider_recalc_rate(clk *clock) {
  const clk_divider *divider = record(clock);
  s64 parent_rate = clk_get_parent_rate(clock);
  if (parent_rate < 0) return parent_rate;
  uint divisor = divisor_of(divider, readl(divider->reg) >> divider->shift & field_mask(divider));
  if (divisor) return (parent_rate + divisor - 1) / divisor;
  if (!(divider->flags & CLK_DIVIDER_ALLOW_ZERO))
    printf("%s: Zero divisor and CLK_DIVIDER_ALLOW_ZERO not set\n", clk_hw_get_name(clock));
  return parent_rate;
}

ulong clk_divider_set_rate(clk *clock, ulong rate) {
  const clk_divider *divider = record(clock);
  s64 parent_rate = clk_get_parent_rate(clock);
  if (parent_rate < 0) return parent_rate;
  if (!u32(rate)) return -EINVAL;
  s64 field = field_for(divider, (parent_rate + u32(rate) - 1) / u32(rate));
  if (field < 0) return field;
  u32 mask = field_mask(divider);
  clk_write_field(divider->reg, mask, divider->shift, field > mask ? mask : u32(field),
                  divider->flags & CLK_DIVIDER_HIGH_MASK);
  return clk_get_rate(clock);
}

}  // namespace

constinit const clk_ops clk_divider_ops = {.get_rate = clk_divider_recalc_rate, .set_rate = clk_divider_set_rate};

DRIVER(ccf_clk_divider) = {
    .name = "ccf_clk_divider",
    .id = UCLASS_CLK,
    .ops = &clk_divider_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
