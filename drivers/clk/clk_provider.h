// Building blocks for clock controllers: dividers, multiplexers and gates that are controlled by register fields, alone
// or as the parts of one composite clock. Each record begins with the clock that it registers and is owned by the
// driver that registers it.
#pragma once

#include "drivers/clk/clk.h"

namespace tarn {

// Like clk_register(), but takes the driver and the parent themselves instead of their names. Without a parent, the
// clock is a root.
[[nodiscard]] int clk_register_below(clk *clock, const driver *drv, const char *name, udevice *parent);

enum clk_divider_flags : u8 {
  CLK_DIVIDER_DIRECT = 0x1,      // the field holds the divisor itself
  CLK_DIVIDER_EXPONENT = 0x2,    // the divisor is 2 to the power of the field
  CLK_DIVIDER_ALLOW_ZERO = 0x4,  // no warning about a divisor of 0, which means the parent's rate
  CLK_DIVIDER_HIGH_MASK = 0x8,   // the upper half of the register enables writing to the lower half
  CLK_DIVIDER_ZERO_IS_MAX = 0x40,
};

struct clk_div_table {
  uint val, div;
};

struct clk_divider {
  clk clock;
  ulong reg;
  u8 shift, width;
  u8 flags;
  const clk_div_table *table;  // ended by a row with divisor 0; may be null
};
extern const clk_ops clk_divider_ops;

enum clk_mux_flags : u8 {
  CLK_MUX_FROM_ONE = 0x1,  // the values start at 1
  CLK_MUX_ONE_HOT = 0x2,   // one bit for each parent
  CLK_MUX_HIGH_MASK = 0x4,
};

struct clk_mux {
  clk clock;
  ulong reg;
  const u32 *table;  // a value for each parent; may be null
  u32 mask;          // for the field after shifting it to bit 0
  u8 shift;
  u8 flags;
  const char *const *parent_names;
  u8 num_parents;
};
extern const clk_ops clk_mux_ops;
// Returns the index of the current parent, -EINVAL if the register has none of the parents' values.
int clk_mux_get_parent(const clk_mux *mux);

enum clk_gate_flags : u8 {
  CLK_GATE_INVERTED = 0x1,  // setting the bit stops the clock
  CLK_GATE_HIGH_MASK = 0x2,
};

struct clk_gate {
  clk clock;
  ulong reg;
  u8 bit_idx;
  u8 flags;
};
extern const clk_ops clk_gate_ops;

// One clock with up to three parts, each with its own operations.
struct clk_composite {
  clk clock;
  clk *mux, *rate, *gate;
  const clk_ops *mux_ops, *rate_ops, *gate_ops;
};
extern const clk_ops clk_composite_ops;

// Returns the new clock or an error pointer. `mux`, when given, is the clock of a clk_mux.
clk *clk_register_composite(udevice *dev, const char *name, const char *const *parent_names, int num_parents, clk *mux,
                            const clk_ops *mux_ops, clk *rate, const clk_ops *rate_ops, clk *gate,
                            const clk_ops *gate_ops, ulong flags);

// Replaces the field `mask` << `shift` by `value`. `high_mask`: without reading the register, because its upper half
// selects the bits to write.
void clk_write_field(ulong reg, u32 mask, uint shift, u32 value, bool high_mask);

}  // namespace tarn
