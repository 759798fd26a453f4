// Start-up of the driver model: the root device, and the scans that bind devices for the control device tree. It runs
// once before relocation, for the few devices needed then, and once more from scratch afterwards.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr driver_info root_info = {"root_driver", nullptr};

}  // namespace

udevice *dm_root() {
  if (!gd->dm_root) log_warning(LOGC_DM, "Virtual root driver does not exist!\n");
  return gd->dm_root;
}

int dm_init(bool of_live) {
  if (gd->dm_root) {
    log_warning(LOGC_DM, "Virtual root driver already exists!\n");
    return -EINVAL;
  }
  gd->uclass_root = &gd->uclass_root_s;
  INIT_LIST_HEAD(gd->uclass_root);
  if (int err = device_bind_by_name(nullptr, false, &root_info, &gd->dm_root)) return err;
  gd->dm_root->node_ = ofnode_root();
  if (int err = device_probe(gd->dm_root)) return err;
  INIT_LIST_HEAD(&gd->dmtag_list);
  return 0;
}

int dm_scan_plat(bool pre_reloc_only) {
  int err = lists_bind_drivers(gd->dm_root, pre_reloc_only);
  if (err != -ENOENT) return err;
  log_warning(LOGC_DM, "Some drivers were not found\n");
  return 0;
}

int dm_scan_fdt_node(udevice *parent, ofnode parent_node, bool pre_reloc_only) {
  if (!ofnode_valid(parent_node)) return 0;
  int result = 0;
  for (ofnode node : ofnode_subnodes(parent_node)) {
    if (!ofnode_is_enabled(node)) continue;
    int err = lists_bind_fdt(parent, node, nullptr, nullptr, pre_reloc_only);
    if (!result) result = err;
  }
  if (result) log_warning(LOGC_DM, "Some drivers failed to bind\n");
  return result;
}

int dm_scan_fdt_dev(udevice *dev) { return dm_scan_fdt_node(dev, dev_ofnode(dev), !(gd->flags & GD_FLG_RELOC)); }

int dm_scan_fdt(bool pre_reloc_only) { return dm_scan_fdt_node(gd->dm_root, ofnode_root(), pre_reloc_only); }

int dm_extended_scan(bool pre_reloc_only) {
  if (int err = dm_scan_fdt(pre_reloc_only)) return err;
  for (const char *path : {"/chosen", "/clocks", "/firmware"})
    if (int err = dm_scan_fdt_node(gd->dm_root, ofnode_path(path), pre_reloc_only)) return err;
  return 0;
}

int dm_probe_devices(udevice *dev, bool pre_reloc_only) {
  auto wanted = [&] {
    return !pre_reloc_only || dev->driver->flags & DRVF_PRE_RELOC ||
           (dev_has_ofnode(dev) && ofnode_pre_reloc(dev_ofnode(dev)));
  };
  if (dev->flags_ & DEVF_PROBE_AFTER_BIND && wanted())
    if (int err = device_probe(dev)) return err;
  for (udevice &child : children(dev)) dm_probe_devices(&child, pre_reloc_only);
  return 0;
}

int dm_init_and_scan(bool pre_reloc_only) {
  if (int err = dm_init(of_live_active())) return err;
  if (int err = dm_scan_plat(pre_reloc_only)) return err;
  if (int err = dm_extended_scan(pre_reloc_only)) return err;
  if (int err = event_notify_null(EVT_DM_SCANNED)) return err;
  if (int err = dm_probe_devices(gd->dm_root, pre_reloc_only)) return err;
  return event_notify_null(gd->flags & GD_FLG_RELOC ? EVT_DM_POST_INIT_R : EVT_DM_POST_INIT_F);
}

void dm_get_stats(int *device_countp, int *uclass_countp) {
  *device_countp = gd->dm_root ? device_get_decendent_count(gd->dm_root) : 0;
  *uclass_countp = uclass_get_count();
}

DRIVER(root_driver) = {.name = "root_driver", .id = UCLASS_ROOT};
UCLASS_DRIVER(root) = {.name = "root", .id = UCLASS_ROOT};

}  // namespace tarn
