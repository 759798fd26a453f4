// Clocks that are switched by a single register bit.
#include "drivers/clk/clk_provider.h"

namespace tarn {
namespace {

int switch_gate(clk *clock, bool enable) {
  const clk_gate *gate = container_of<&clk_gate::clock>(clock);
  bool set = enable != bool(gate->flags & CLK_GATE_INVERTED);
  clk_write_field(gate->reg, 1, gate->bit_idx, set, gate->flags & CLK_GATE_HIGH_MASK);
  return 0;
}

int clk_gate_enable(clk *clock) { return switch_gate(clock, true); }
int clk_gate_disable(clk *clock) { return switch_gate(clock, false); }

}  // namespace

constinit const clk_ops clk_gate_ops = {
    .get_rate = clk_generic_get_rate,
    .enable = clk_gate_enable,
    .disable = clk_gate_disable,
};

DRIVER(clk_gate) = {
    .name = "clk_gate",
    .id = UCLASS_CLK,
    .ops = &clk_gate_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
