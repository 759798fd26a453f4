// System controllers: blocks of miscellaneous registers, shared through the register map that their device owns.
#include "drivers/core/syscon.h"

#include "devicetree/ofnode.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int syscon_pre_probe(udevice *dev) {
  if (device_get_uclass_id(dev->parent) == UCLASS_PCI) return 0;  // its registers are found by the bus
  return regmap_init_mem(dev_ofnode(dev), &uclass_priv<syscon_uc_info>(dev)->regmap);
}

// The node may be bound to a driver of another class: it then gets a second device, which owns the map.
int probe_forced(udevice *dev, const char *phandle_name, udevice **devp) {
  u32 phandle;
  if (int err = dev_read_u32(dev, phandle_name, &phandle)) return err;
  ofnode node = ofnode_get_by_phandle(phandle);
  if (!ofnode_valid(node)) return -EINVAL;
  return syscon_probe_by_ofnode(node, devp) ? -ENODEV : 0;
}

constexpr udevice_id syscon_ids[] = {{"syscon"}, {}};

}  // namespace

regmap *syscon_get_regmap(udevice *dev) {
  if (device_get_uclass_id(dev) != UCLASS_SYSCON) return error_pointer<regmap>(-ENOEXEC);
  return uclass_priv<syscon_uc_info>(dev)->regmap;
}

regmap *syscon_regmap_lookup_by_phandle(udevice *dev, const char *name) {
  udevice *controller;
  if (uclass_get_device_by_phandle(UCLASS_SYSCON, dev, name, &controller))
    if (int err = probe_forced(dev, name, &controller)) return error_pointer<regmap>(err);
  regmap *map = syscon_get_regmap(controller);
  return map ? map : error_pointer<regmap>(-ENODEV);
}

int syscon_get_by_driver_data(ulong driver_data, udevice **devp) {
  return uclass_first_device_drvdata(UCLASS_SYSCON, driver_data, devp);
}

regmap *syscon_get_regmap_by_driver_data(ulong driver_data) {
  udevice *dev;
  if (int err = syscon_get_by_driver_data(driver_data, &dev)) return error_pointer<regmap>(err);
  return syscon_get_regmap(dev);
}

void *syscon_get_first_range(ulong driver_data) {
  regmap *map = syscon_get_regmap_by_driver_data(driver_data);
  return is_error(map) ? map : regmap_get_range(map, 0);
}

int syscon_probe_by_ofnode(ofnode node, udevice **devp) {
  if (!ofnode_device_is_compatible(node, "syscon")) return -EINVAL;
  udevice *dev;
  // An earlier attempt may have bound the controller and failed to probe it.
  if (uclass_find_device_by_ofnode(UCLASS_SYSCON, node, &dev)) {
    udevice *parent;
    if (device_find_global_by_ofnode(node, &parent)) parent = dm_root();
    if (int err = device_bind_driver_to_node(parent, "syscon", ofnode_get_name(node), node, &dev)) return err;
  }
  if (int err = device_probe(dev)) return err;
  *devp = dev;
  return 0;
}

UCLASS_DRIVER(syscon) = {
    .name = "syscon",
    .id = UCLASS_SYSCON,
    .pre_probe = syscon_pre_probe,
    .per_device_auto = sizeof(syscon_uc_info),
};

DRIVER(generic_syscon) = {
    .name = "syscon",
    .id = UCLASS_SYSCON,
    .of_match = syscon_ids,
    .bind = dm_scan_fdt_dev,
};

}  // namespace tarn
