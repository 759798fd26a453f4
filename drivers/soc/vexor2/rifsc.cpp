// The resource-isolation firewall in front of the peripherals. It can reserve a peripheral for the secure world or for
// one processor, or let several share it by means of a semaphore. Only those that we may use are bound, and each
// semaphore is held only while the peripheral is in use.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/panic/panic.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

constexpr u32 kPeripherals = 178;

constexpr Reg32 kSecureConfiguration{0x10};  // the first of several registers with one bit for each peripheral

struct Peripheral {  // one block for each peripheral
  static constexpr u32 offset = 0x100, stride = 8;
  static constexpr Reg32 configuration{0}, semaphore{4};
  static constexpr Bit filtered{configuration, 0};
  static constexpr Bit shared{configuration, 1};
  static constexpr Field owner{configuration, 6, 4};
  static constexpr Bit shared_with_us{configuration, 17};
  static constexpr Bit taken{semaphore, 0};
  static constexpr Field holder{semaphore, 6, 4};
};

struct vexa_rifsc_plat {
  ulong base;
};

struct vexa_rifsc_child_plat {
  u32 domain_id;
};

Mmio peripheral(ulong base, u32 id) { return Mmio{base + Peripheral::offset + Peripheral::stride * id}; }

bool held_by_other(Mmio regs) { return regs.get(Peripheral::taken) && regs.get(Peripheral::holder) != kOurCid; }

int rifsc_parse_access_controller(ofnode node, ofnode_phandle_args *args) {
  if (int error = ofnode_parse_phandle_with_args(node, "access-controllers", "#access-controller-cells", 0, 0, args))
    return error;
  if (args->args_count != 1) return -EINVAL;
  if (args->args[0] >= kPeripherals) {
    log_err(LOGC_ARCH, "Invalid sys bus ID for %s\n", ofnode_get_name(node));
    return -EINVAL;
  }
  return 0;
}

int vexa_rifsc_child_post_bind(udevice *dev) {
  if (!dev_has_ofnode(dev)) return -1;
  ofnode_phandle_args args;
  if (int error = rifsc_parse_access_controller(dev_ofnode(dev), &args)) return error;
  parent_plat<vexa_rifsc_child_plat>(dev)->domain_id = args.args[0];
  return 0;
}

int vexa_rifsc_child_pre_probe(udevice *dev) {
  return vexa_rifsc_grant_access_by_id(dev_ofnode(dev), parent_plat<vexa_rifsc_child_plat>(dev)->domain_id);
}

int vexa_rifsc_child_post_remove(udevice *dev) {
  vexa_rifsc_release_access_by_id(dev_ofnode(dev), parent_plat<vexa_rifsc_child_plat>(dev)->domain_id);
  return 0;
}

int vexa_rifsc_bind(udevice *dev) {
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) {
    dev_err(dev, "can't get registers base address\n");
    return -ENOENT;
  }
  plat<vexa_rifsc_plat>(dev)->base = base;

  bool pre_reloc_only = !(gd->flags & GD_FLG_RELOC);
  int first_error = 0;
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    ofnode_phandle_args args;
    if (!ofnode_is_enabled(node)) continue;
    if (rifsc_parse_access_controller(node, &args)) continue;
    const char *name = ofnode_get_name(node);
    if (int error = vexa_rifsc_check_access(base, args.args[0])) {
      dev_info(dev, "%s not allowed on bus (%d)\n", name, error);
      continue;
    }
    int error = lists_bind_fdt(dev, node, nullptr, nullptr, pre_reloc_only);
    if (error && !first_error) {
      first_error = error;
      dev_err(dev, "%s failed to bind on bus (%d)\n", name, error);
    }
  }
  if (first_error) dev_err(dev, "Some child failed to bind (%d)\n", first_error);
  return first_error;
}

int vexa_rifsc_remove(udevice *dev) {
  for (udevice &child : children(dev))
    if (device_active(&child)) vexa_rifsc_child_post_remove(&child);
  return 0;
}

constexpr udevice_id vexa_rifsc_ids[] = {{"zq,vexor25-rifsc"}, {"zq,vexor21-rifsc"}, {}};

}  // namespace

ulong vexa_rifsc_address(ofnode device_node) {
  ofnode_phandle_args args;
  if (rifsc_parse_access_controller(device_node, &args)) panic("Failed to parse access-controllers property\n");
  return ofnode_get_addr(args.node);
}

int vexa_rifsc_check_access(ulong base, u32 id) {
  if (Mmio{base}.read(Reg32{kSecureConfiguration.offset + id / 32 * 4}) >> id % 32 & 1) return -EACCES;
  Mmio regs = peripheral(base, id);
  if (!regs.get(Peripheral::filtered)) return 0;
  bool allowed = regs.get(Peripheral::shared) ? regs.get(Peripheral::shared_with_us) && !held_by_other(regs)
                                              : regs.get(Peripheral::owner) == kOurCid;
  return allowed ? 0 : -EACCES;
}

int vexa_rifsc_grant_access_by_id(ofnode device_node, u32 id) {
  ulong base = vexa_rifsc_address(device_node);
  if (int error = vexa_rifsc_check_access(base, id)) return error;

  Mmio regs = peripheral(base, id);
  if (regs.get(Peripheral::filtered) && regs.get(Peripheral::shared) && regs.get(Peripheral::shared_with_us)) {
    regs.set(Peripheral::taken, true);
    // Another processor may have been faster.
    if (!regs.get(Peripheral::taken) || held_by_other(regs)) {
      log_err(LOGC_ARCH, "Couldn't acquire RIF semaphore for peripheral %d (%d)\n", id, -EACCES);
      return -EACCES;
    }
  }
  return 0;
}

void vexa_rifsc_release_access_by_id(ofnode device_node, u32 id) {
  Mmio regs = peripheral(vexa_rifsc_address(device_node), id);
  if (regs.get(Peripheral::shared) && regs.get(Peripheral::shared_with_us) && regs.get(Peripheral::taken) &&
      !held_by_other(regs))
    regs.set(Peripheral::taken, false);
}

int vexa_rifsc_grant_access(ofnode node) {
  ofnode_phandle_args args;
  if (int error = rifsc_parse_access_controller(node, &args)) return error;
  return vexa_rifsc_grant_access_by_id(node, args.args[0]);
}

void vexa_rifsc_release_access(ofnode node) {
  ofnode_phandle_args args;
  if (!rifsc_parse_access_controller(node, &args)) vexa_rifsc_release_access_by_id(node, args.args[0]);
}

int vexa_rifsc_grant_access(udevice *dev) { return vexa_rifsc_grant_access(dev_ofnode(dev)); }
void vexa_rifsc_release_access(udevice *dev) { vexa_rifsc_release_access(dev_ofnode(dev)); }

DRIVER(vexa_rifsc) = {
    .name = "vexa_rifsc",
    .id = UCLASS_NOP,
    .of_match = vexa_rifsc_ids,
    .bind = vexa_rifsc_bind,
    .remove = vexa_rifsc_remove,
    .child_post_bind = vexa_rifsc_child_post_bind,
    .child_pre_probe = vexa_rifsc_child_pre_probe,
    .child_post_remove = vexa_rifsc_child_post_remove,
    .plat_auto = sizeof(vexa_rifsc_plat),
    .per_child_plat_auto = sizeof(vexa_rifsc_child_plat),
    .flags = DRVF_OS_PREPARE,
};

}  // namespace tarn
