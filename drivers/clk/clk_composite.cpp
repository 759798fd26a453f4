// One clock made of a multiplexer, a divider and a gate, or of some of them.
#include "common/heap/owner.h"
#include "drivers/clk/clk_provider.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Also works for the clocks of the parts, because their `dev` is the composite's device.
clk_composite *record(clk *clock) { return container_of<&clk_composite::clock>(dev_get_clk_ptr(clock->dev)); }

ulong clk_composite_get_rate(clk *clock) {
  clk_composite *composite = record(clock);
  if (composite->rate && composite->rate_ops) return composite->rate_ops->get_rate(composite->rate);
  return clk_get_parent_rate(&composite->clock);
}

ulong clk_composite_set_rate(clk *clock, ulong rate) {
  clk_composite *composite = record(clock);
  const clk_ops *ops = composite->rate_ops;
  return rate && ops && ops->set_rate ? ops->set_rate(composite->rate, rate) : clk_get_rate(&composite->clock);
}

int clk_composite_set_parent(clk *clock, clk *parent) {
  clk_composite *composite = record(clock);
  const clk_ops *ops = composite->mux_ops;
  return composite->mux && ops && ops->set_parent ? ops->set_parent(composite->mux, parent) : -ENOSYS;
}

int clk_composite_enable(clk *clock) {
  clk_composite *composite = record(clock);
  return composite->gate ? composite->gate_ops->enable(composite->gate) : 0;
}

int clk_composite_disable(clk *clock) {
  clk_composite *composite = record(clock);
  return composite->gate ? composite->gate_ops->disable(composite->gate) : 0;
}

}  // namespace

clk *clk_register_composite(udevice *dev, const char *name, const char *const *parent_names, int num_parents, clk *mux,
                            const clk_ops *mux_ops, clk *rate, const clk_ops *rate_ops, clk *gate,
                            const clk_ops *gate_ops, ulong flags) {
  if (!num_parents || (num_parents > 1 && !mux)) return error_pointer<clk>(-EINVAL);
  if (rate && rate_ops && !rate_ops->get_rate) return error_pointer<clk>(-EINVAL);
  if (gate && gate_ops && (!gate_ops->enable || !gate_ops->disable)) return error_pointer<clk>(-EINVAL);
  int parent = mux ? clk_mux_get_parent(container_of<&clk_mux::clock>(mux)) : 0;
  if (parent < 0) return error_pointer<clk>(parent);

  auto composite = HeapPtr<clk_composite>::zeroed();
  if (!composite) return error_pointer<clk>(-ENOMEM);
  auto take = [&](clk *part, const clk_ops *ops, clk *clk_composite::*slot, const clk_ops *clk_composite::*ops_slot) {
    if (!part || !ops) return;
    composite.get()->*slot = part;
    composite.get()->*ops_slot = ops;
    part->data = ulong(composite.get());
  };
  take(mux, mux_ops, &clk_composite::mux, &clk_composite::mux_ops);
  take(rate, rate_ops, &clk_composite::rate, &clk_composite::rate_ops);
  take(gate, gate_ops, &clk_composite::gate, &clk_composite::gate_ops);
  composite->clock.flags = flags;
  if (int err = clk_register(&composite->clock, "clk_composite", name, parent_names[parent]))
    return error_pointer<clk>(err);
  for (clk *part : {composite->mux, composite->rate, composite->gate})
    if (part) part->dev = composite->clock.dev;
  return &composite.release()->clock;
}

constinit const clk_ops clk_composite_ops = {
    .get_rate = clk_composite_get_rate,
    .set_rate = clk_composite_set_rate,
    .set_parent = clk_composite_set_parent,
    .enable = clk_composite_enable,
    .disable = clk_composite_disable,
};

DRIVER(clk_composite) = {
    .name = "clk_composite",
    .id = UCLASS_CLK,
    .ops = &clk_composite_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
