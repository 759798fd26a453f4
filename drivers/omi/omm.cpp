// The manager of the SoC's two octal memory interfaces: it divides the memory-mapped window between them, and controls
// whether they share their pins. It is set up once, before either interface is used.
#include <algorithm>
#include <bit>
#include <optional>

#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "drivers/reset/reset.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct Manager {
  static constexpr u32 control = 0;
  static constexpr u32 kMuxMode = 0x3, kMultiplexed = 0x1;
  static constexpr u32 kSelectOverride = 0x70, kSelectEnable = 0x10, kSelectShift = 5;
  static constexpr u32 kAcknowledgeDelay = 0xff0000, kAcknowledgeShift = 16, kLongestDelay = 0xff;
};

struct Interface {
  static constexpr Reg32 control{0x00};
  static constexpr Bit enable{control, 0};
};

constexpr u32 kNoOverride = 0xff;
constexpr int kInterfaces = 2;
constexpr uint kWindowUnitShift = 26;  // the system controller counts in units of 64 MiB
constexpr char kInterfaceIds[] = "zq,vexor25-omi";

struct vexa_omm_plat {
  struct regmap *omm_regmap, *syscfg_regmap;
  struct clk clk;
  struct reset_ctl reset_ctl;
  phys_size_t mm_ospi2_size;  // 0: the second interface has no part of the window
  u32 mux, cssel_ovr;
  u32 req2ack;  // ns
  u32 amcr_base, amcr_mask;
  ulong clk_rate_max;
};

// Gets an interface's clock through its node, because the interface may not be bound to a device.
int get_child_clock(udevice *dev, ofnode node, clk *clock) {
  int error = clk_get_by_index_nodev(node, 0, clock);
  if (error) dev_err(dev, "Failed to get clock for %s\n", ofnode_get_name(node));
  return error;
}

int enable_child_clock(udevice *dev, ofnode node, clk *clock) {
  if (int error = get_child_clock(dev, node, clock)) return error;
  int error = clk_enable(clock);
  if (!error) return 0;
  dev_err(dev, "Failed to enable clock for %s\n", ofnode_get_name(node));
  clk_free(clock);
  return error;
}

int vexa_omm_disable_child(udevice *dev, ofnode node) {
  fdt_addr_t base = ofnode_get_addr(node);
  if (base == FDT_ADDR_T_NONE) {
    dev_err(dev, "Regmap failed for node %s\n", ofnode_get_name(node));
    return -EINVAL;
  }
  clk clock;
  if (int error = enable_child_clock(dev, node, &clock)) return error;
  Mmio{base}.set(Interface::enable, false);
  clk_disable(&clock);
  clk_free(&clock);
  return 0;
}

// Leaves the clock on. If the interfaces share their pins, this is done for both.
int vexa_omm_enable_child_clock(udevice *dev, ofnode node) {
  clk clock;
  if (int error = enable_child_clock(dev, node, &clock)) return error;
  clk_free(&clock);
  return 0;
}

// Writes the size of the second interface's part of the window to the system controller, and verifies it. Without
// `set`, only verifies it.
int vexa_omm_set_amcr(udevice *dev, bool set) {
  auto *omm = plat<vexa_omm_plat>(dev);
  u32 mapping = u32(omm->mm_ospi2_size >> kWindowUnitShift), shift = std::countr_zero(omm->amcr_mask);
  if (set) (void)regmap_update_bits(omm->syscfg_regmap, omm->amcr_base, omm->amcr_mask, mapping << shift);
  uint value = 0;
  (void)regmap_read(omm->syscfg_regmap, omm->amcr_base, &value);  // `value` stays 0 on failure
  if ((value & omm->amcr_mask) >> shift == mapping) return 0;
  dev_err(dev, "AMCR value not coherent with DT memory-map areas\n");
  return -EINVAL;
}

// The time from an interface's request for the shared pins to the acknowledgement, as a register value: clock cycles
// minus one.
u32 acknowledge_delay(const vexa_omm_plat *omm) {
  constexpr ulong kSecond = 1'000'000'000;
  if (!omm->req2ack || !omm->clk_rate_max) return 0;
  ulong period = std::max(kSecond / omm->clk_rate_max, 1ul);
  return u32(std::min<ulong>((omm->req2ack + period - 1) / period - 1, Manager::kLongestDelay));
}

int vexa_omm_configure(udevice *dev) {
  auto *omm = plat<vexa_omm_plat>(dev);
  if (int error = clk_enable(&omm->clk)) {
    dev_err(dev, "Failed to enable OMM clock (%d)\n", error);
    return error;
  }
  if (int error = reset_pulse(&omm->reset_ctl)) {
    clk_disable(&omm->clk);
    return error;
  }

  // Can't fail: the register is within the map.
  auto update = [&](u32 mask, u32 value) { (void)regmap_update_bits(omm->omm_regmap, Manager::control, mask, value); };
  if (omm->mux & Manager::kMultiplexed)
    update(Manager::kAcknowledgeDelay, acknowledge_delay(omm) << Manager::kAcknowledgeShift);
  if (omm->cssel_ovr != kNoOverride)
    update(Manager::kSelectOverride, (omm->cssel_ovr & 3) << Manager::kSelectShift | Manager::kSelectEnable);
  update(Manager::kMuxMode, omm->mux & Manager::kMuxMode);
  clk_disable(&omm->clk);
  return vexa_omm_set_amcr(dev, true);
}

int configure_all(udevice *dev) {
  // The manager may only be configured while both interfaces are disabled.
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev)))
    if (int error = vexa_omm_disable_child(dev, node)) return error;
  if (int error = vexa_omm_configure(dev)) return error;
  if (!(plat<vexa_omm_plat>(dev)->mux & Manager::kMultiplexed)) return 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev)))
    if (int error = vexa_omm_enable_child_clock(dev, node)) return error;
  return 0;
}

void vexa_omm_release_childs(udevice *dev) {
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) vexa_rifsc_release_access(node);
}

// Requests access to a device from the firewall. A denial only clears `granted`; other errors are returned.
int ask_for(ofnode node, bool *granted) {
  int error = vexa_rifsc_grant_access(node);
  *granted = !error;
  return error == -EACCES ? 0 : error;
}

int vexa_omm_probe(udevice *dev) {
  ScopeExit release{[&] {
    vexa_omm_release_childs(dev);
    vexa_rifsc_release_access(dev);
  }};
  int count = 0;
  bool all_granted = true, granted;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    if (!ofnode_device_is_compatible(node, kInterfaceIds)) return -EINVAL;
    if (int error = ask_for(node, &granted)) return error;
    all_granted &= granted;
    count++;
  }
  if (count != kInterfaces) return -EINVAL;
  if (int error = ask_for(dev_ofnode(dev), &granted)) return error;
  return all_granted && granted ? configure_all(dev) : vexa_omm_set_amcr(dev, false);
}

int vexa_omm_bind(udevice *dev) {
  bool pre_reloc_only = !(gd->flags & GD_FLG_RELOC);
  int first_error = 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    if (!ofnode_is_enabled(node) || vexa_rifsc_grant_access(node)) continue;
    // Until its driver is probed, other processors may use the interface.
    vexa_rifsc_release_access(node);
    int error = lists_bind_fdt(dev, node, nullptr, nullptr, pre_reloc_only);
    if (!first_error) first_error = error;
  }
  return first_error;
}

int read_clock_rates(udevice *dev) {
  auto *omm = plat<vexa_omm_plat>(dev);
  for (udevice &child : children(dev)) {
    clk clock;
    if (int error = get_child_clock(dev, dev_ofnode(&child), &clock)) return error;
    ulong rate = clk_get_rate(&clock);
    clk_free(&clock);
    if (!rate || clk_rate_is_error(rate)) {
      dev_err(dev, "Invalid clock rate\n");
      return -EINVAL;
    }
    omm->clk_rate_max = std::max(omm->clk_rate_max, rate);
  }
  return 0;
}

// Reads the named part of the window. Leaves `region` empty if the device tree has no such part.
int read_region(udevice *dev, const char *name, const resource &window, std::optional<resource> *region) {
  int index = dev_read_stringlist_search(dev, "memory-region-names", name);
  if (index < 0) return 0;
  ofnode_phandle_args args;
  resource found;
  int error = dev_read_phandle_with_args(dev, "memory-region", nullptr, 0, index, &args);
  if (!error) error = ofnode_read_resource(args.node, 0, &found);
  if (error) {
    dev_err(dev, "unable to resolve memory region\n");
    return error;
  }
  if (found.start < window.start || found.end > window.end || found.flags != window.flags) {
    dev_err(dev, "%s doesn't fit inside OMM memory map area\n", name);
    dev_err(dev, "[0x%llx-0x%llx] doesn't fit inside [0x%llx-0x%llx]\n", u64(found.start), u64(found.end),
            u64(window.start), u64(window.end));
    return -EFAULT;
  }
  *region = found;
  return 0;
}

int read_regions(udevice *dev, const resource &window) {
  constexpr const char *kNames[] = {"mm_ospi1", "mm_ospi2"};
  std::optional<resource> first, second;
  if (int error = read_region(dev, kNames[0], window, &first)) return error;
  if (int error = read_region(dev, kNames[1], window, &second)) return error;
  if (second) plat<vexa_omm_plat>(dev)->mm_ospi2_size = resource_size(&*second);
  if (!first || !second || first->end < second->start || second->end < first->start) return 0;
  dev_err(dev, "OMM memory-region %s overlaps memory region %s\n", kNames[0], kNames[1]);
  dev_err(dev, "[0x%llx-0x%llx] overlaps [0x%llx-0x%llx]\n", u64(first->start), u64(first->end), u64(second->start),
          u64(second->end));
  return -EFAULT;
}

int read_mapping_field(udevice *dev) {
  auto *omm = plat<vexa_omm_plat>(dev);
  omm->syscfg_regmap = syscon_regmap_lookup_by_phandle(dev, "zq,syscfg-amcr");
  if (is_error(omm->syscfg_regmap)) {
    dev_err(dev, "Failed to get zq,syscfg-amcr property\n");
    return pointer_error(omm->syscfg_regmap);
  }
  if (int error = dev_read_u32_index(dev, "zq,syscfg-amcr", 1, &omm->amcr_base)) {
    dev_err(dev, "Failed to get zq,syscfg-amcr base\n");
    return error;
  }
  int error = dev_read_u32_index(dev, "zq,syscfg-amcr", 2, &omm->amcr_mask);
  if (!error && !omm->amcr_mask) error = -EINVAL;
  if (error) dev_err(dev, "Failed to get zq,syscfg-amcr mask\n");
  return error;
}

int vexa_omm_of_to_plat(udevice *dev) {
  auto *omm = plat<vexa_omm_plat>(dev);
  if (int error = regmap_init_mem(dev_ofnode(dev), &omm->omm_regmap)) {
    dev_err(dev, "I/O manager regmap failed\n");
    return error;
  }
  resource window;
  if (int error = dev_read_resource_byname(dev, "omm_mm", &window)) {
    dev_err(dev, "can't get omm_mm mmap resource(ret = %d)!\n", error);
    return error;
  }
  if (int error = reset_get_by_index(dev, 0, &omm->reset_ctl)) return error;
  if (int error = clk_get_by_index(dev, 0, &omm->clk)) {
    dev_err(dev, "Can't find I/O manager clock\n");
    return error;
  }
  ScopeExit free_clock{[&] { clk_free(&omm->clk); }};
  if (int error = read_clock_rates(dev)) return error;
  omm->mux = dev_read_u32_default(dev, "zq,omm-mux", 0);
  omm->req2ack = dev_read_u32_default(dev, "zq,omm-req2ack-ns", 0);
  omm->cssel_ovr = dev_read_u32_default(dev, "zq,omm-cssel-ovr", kNoOverride);
  if (int error = read_regions(dev, window)) return error;
  if (int error = read_mapping_field(dev)) return error;
  free_clock.dismiss();
  return 0;
}

// Once the manager is set up, access to an interface is only held while its driver is active.
int vexa_omm_child_pre_probe(udevice *dev) { return vexa_rifsc_grant_access(dev); }
int vexa_omm_child_post_remove(udevice *dev) {
  vexa_rifsc_release_access(dev);
  return 0;
}

constexpr udevice_id vexa_omm_ids[] = {{"zq,vexor25-omm"}, {}};

}  // namespace

DRIVER(vexa_omm) = {
    .name = "vexa_omm",
    .id = UCLASS_NOP,
    .of_match = vexa_omm_ids,
    .bind = vexa_omm_bind,
    .probe = vexa_omm_probe,
    .of_to_plat = vexa_omm_of_to_plat,
    .child_pre_probe = vexa_omm_child_pre_probe,
    .child_post_remove = vexa_omm_child_post_remove,
    .plat_auto = sizeof(vexa_omm_plat),
};

}  // namespace tarn
