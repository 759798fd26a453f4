// Registers the clocks of this SoC family's clock controllers from their tables. Each clock becomes a child of the
// clock that feeds it, most often one of the secure firmware's.
#include "clk_vexa.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct clk_vexa_gate {
  clk clock;
  vexor_rcc_priv *priv;
  int gate_id;
};

// Counts the enabled clocks of each gate, as several clocks may share it. The class counts the users of each clock.
int switch_gate(clk *clock, bool enable) {
  const clk_vexa_gate *gate = container_of<&clk_vexa_gate::clock>(clock);
  u8 &users = gate->priv->gate_cpt[gate->gate_id];
  if (!enable && !users) return 0;
  bool was_open = users;
  users += enable ? 1 : -1;
  if (was_open == bool(users)) return 0;
  const vexa_gate_cfg &row = gate->priv->match_data->gates[gate->gate_id];
  clk_write_field(gate->priv->base + row.reg_off, 1, row.bit_idx, enable, false);
  return 0;
}

int clk_vexa_gate_enable(clk *clock) { return switch_gate(clock, true); }
int clk_vexa_gate_disable(clk *clock) { return switch_gate(clock, false); }

constexpr clk_ops clk_vexa_gate_ops = {
    .get_rate = clk_generic_get_rate,
    .enable = clk_vexa_gate_enable,
    .disable = clk_vexa_gate_disable,
};

DRIVER(clk_vexa_gate) = {.name = "clk_vexa_gate", .id = UCLASS_CLK, .ops = &clk_vexa_gate_ops};

// The "clocks" list of the controller, decoded once: a hundred clocks look their parents up in it.
class ParentList {
 public:
  explicit ParentList(udevice *dev) : dev_{dev} {
    int size;
    auto *cells = static_cast<const be32 *>(dev_read_prop(dev, "clocks", &size));
    if (cells) decode({cells, size / sizeof *cells});
  }

  // Returns the device of the clock at `index`, or an error pointer.
  udevice *find(int index) const {
    if (uint(index) < count_ && clocks_[index]) return clocks_[index];
    dev_err(dev_, "%s: dev_read_phandle_with_args failed: err=%d\n", "clk_vexa_resolve_clk_name", -ENOENT);
    return error_pointer<udevice>(-ENOENT);
  }

 private:
  void decode(std::span<const be32> cells) {
    clocks_ = HeapPtr<udevice *>::zeroed(cells.size());
    if (!clocks_) return;
    u32 phandle = 0, arguments = 0;
    udevice *provider = nullptr, *latest = nullptr;
    for (size_t at = 0; at < cells.size(); ++count_) {
      u32 next = cells[at++];
      if (!next) continue;  // a clock that this board does not have
      if (next != phandle) {
        phandle = next;
        ofnode node = ofnode_get_by_phandle(phandle);
        if (!ofnode_valid(node)) return;  // the number of argument cells is unknown
        arguments = ofnode_read_u32_default(node, "#clock-cells", 0);
        (void)uclass_find_device_by_ofnode(UCLASS_CLK, node, &provider);  // null if there is none
        latest = nullptr;
      }
      if (arguments > cells.size() - at) return;
      if (provider) clocks_[count_] = arguments ? latest = find_child(provider, cells[at], latest) : provider;
      at += arguments;
    }
  }

  static bool is_clock(udevice *dev, u32 number) {
    clk *clock = dev_get_clk_ptr(dev);
    return clock && clk_get_id(clock) == number;
  }

  // Tries the clock after `latest` first, because most lists name a provider's clocks in order.
  static udevice *find_child(udevice *provider, u32 number, udevice *latest) {
    if (latest) device_find_next_child(&latest);
    if (latest && is_clock(latest, number)) return latest;
    for (udevice &child : children(provider))
      if (is_clock(&child, number)) return &child;
    return nullptr;
  }

  udevice *const dev_;
  HeapPtr<udevice *> clocks_;
  size_t count_ = 0;
};

// The secure firmware decides which processor may use a clock: in the firewall, by peripheral, or in these registers of
// the clock controller.
struct Resource {
  static constexpr u32 offset = 0x30, stride = 8;
  static constexpr Reg32 configuration{0}, semaphore{4};
  static constexpr Bit filtered{configuration, 0};
  static constexpr Bit shared{configuration, 1};
  static constexpr Field owner{configuration, 6, 4};
  static constexpr Bit shared_with_us{configuration, 17};
  static constexpr Field holder{semaphore, 6, 4};
};

int check_resource(ulong base, u32 number) {
  if (readl(base + number / 32 * 4) >> number % 32 & 1) return -EACCES;
  Mmio regs{base + Resource::offset + Resource::stride * number};
  if (!regs.get(Resource::filtered)) return 0;
  if (!regs.get(Resource::shared)) return regs.get(Resource::owner) == kOurCid ? 0 : -EACCES;
  return regs.get(Resource::shared_with_us) && regs.get(Resource::holder) == kOurCid ? 0 : -EACCES;
}

class Registration {
 public:
  Registration(udevice *dev, vexor_rcc_priv *priv)
      : priv_{priv}, parents_{dev}, firewall_{vexa_rifsc_address(dev_ofnode(dev))}, provider_{dev} {}

  void add(const clock_config &row) {
    if (check_security(row)) return;
    clk *clock = row.mux_id < 0 ? clk_vexa_gate_register(row) : clk_vexa_register_composite(row);
    if (!is_error(clock)) clock->id = clk_provider_id(provider_, row.id);
  }

 private:
  struct CompositeParts {
    static constexpr size_t kMostParents = 3;
    clk_mux mux;
    clk_vexa_gate gate;
    const char *parent_names[kMostParents];
  };

  int check_security(const clock_config &row) const {
    if (row.sec_id == -1) return 0;
    uint id = row.sec_id;
    return id & kRifPeripheral ? vexa_rifsc_check_access(firewall_, id & ~kRifPeripheral)
                               : check_resource(priv_->base, id);
  }

  clk *clk_vexa_gate_register(const clock_config &row) {
    udevice *parent = parents_.find(row.parent_data.index);
    if (is_error(parent)) return error_pointer<clk>(pointer_error(parent));
    if (!dev_get_clk_ptr(parent)) (void)device_probe(parent);  // this gives a fixed clock its rate
    auto gate = HeapPtr<clk_vexa_gate>::zeroed();
    if (!gate) return error_pointer<clk>(-ENOMEM);
    gate->priv = priv_;
    gate->gate_id = row.gate_id;
    gate->clock.flags = row.flags;
    if (int err = clk_register_below(&gate->clock, DRIVER_GET(clk_vexa_gate), row.name, parent))
      return error_pointer<clk>(err);
    return &gate.release()->clock;
  }

  clk *clk_vexa_register_composite(const clock_config &row) {
    const vexa_mux_cfg &mux = priv_->match_data->muxes[row.mux_id];
    auto parts = HeapPtr<CompositeParts>::zeroed();
    if (!parts) return error_pointer<clk>(-ENOMEM);
    for (size_t i = 0; i < mux.parent_data.size(); ++i) {
      auto &[name, index] = mux.parent_data[i];
      udevice *parent = name ? nullptr : parents_.find(index);
      if (is_error(parent)) return error_pointer<clk>(-ENOMEM);
      parts->parent_names[i] = name ?: parent->name;
    }
    parts->mux.reg = priv_->base + mux.reg_off;
    parts->mux.shift = mux.shift;
    parts->mux.mask = (1u << mux.width) - 1;
    parts->mux.parent_names = parts->parent_names;
    parts->mux.num_parents = mux.parent_data.size();
    parts->gate.priv = priv_;
    parts->gate.gate_id = row.gate_id;
    clk *clock =
        clk_register_composite(provider_, row.name, parts->parent_names, parts->mux.num_parents, &parts->mux.clock,
                               &clk_mux_ops, nullptr, nullptr, &parts->gate.clock, &clk_vexa_gate_ops, row.flags);
    if (!is_error(clock)) parts.release();
    return clock;
  }

  vexor_rcc_priv *const priv_;
  const ParentList parents_;
  const ulong firewall_;
  udevice *const provider_;
};

}  // namespace

int vexa_rcc_init(udevice *dev, const vexa_clock_match_data *data) {
  auto *rcc = priv<vexor_rcc_priv>(dev);
  fdt_addr_t base = dev_read_addr(dev_get_parent(dev));
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  auto users = HeapPtr<u8>::zeroed(data->gates.size());
  if (!users) return -ENOMEM;
  *rcc = {.base = base, .gate_cpt = users.release(), .match_data = data};

  Registration registration{dev, rcc};
  for (const clock_config &row : data->tab_clocks) registration.add(row);
  return 0;
}

// Operations of the controller's own device. They are only called for clocks that were not registered, such as those
// that this processor has no right to use: registered clocks have operations of their own.
constinit const clk_ops vexa_clk_ops = {
    .get_rate = [](clk *) { return ulong(-ENOENT); },
    .set_rate = [](clk *, ulong) { return ulong(-ENOENT); },
    .enable = [](clk *) { return -ENOENT; },
    .disable = [](clk *) { return -ENOENT; },
};

}  // namespace tarn
