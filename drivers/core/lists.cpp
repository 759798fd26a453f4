// Choosing the driver for a device-tree node or a static record, from the table of all drivers.
#include <cstring>

#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kPropertyNotFound = -1;  // the flat-tree library's code

const udevice_id *matching_row(const driver &drv, const char *compatible) {
  for (const udevice_id *row = drv.of_match; row && row->compatible; ++row)
    if (!strcmp(row->compatible, compatible)) return row;
  return nullptr;
}

struct Match {
  const driver *drv = nullptr;
  ulong driver_data = 0;
};

// If `only` is given, no other driver is considered, and if it has no list of compatible strings, it accepts any node.
Match find_driver(const char *compatible, const driver *only) {
  if (only && !only->of_match) return {only, 0};
  for (const driver &drv : driver_entries()) {
    if (only && &drv != only) continue;
    if (const udevice_id *row = matching_row(drv, compatible)) return {&drv, row->data};
  }
  return {};
}

int bind_static_list(udevice *parent, bool pre_reloc_only) {
  int result = 0;
  for (const driver_info &info : driver_info_entries()) {
    int err = device_bind_by_name(parent, pre_reloc_only, &info, nullptr);
    if (!err || err == -EPERM) continue;  // not wanted before relocation
    log_warning(LOGC_DM, "No match for driver '%s'\n", info.name);
    if (!result || err != -ENOENT) result = err;
  }
  return result;
}

}  // namespace

const driver *lists_driver_lookup_name(const char *name) {
  for (const driver &drv : driver_entries())
    if (!strcmp(drv.name, name)) return &drv;
  return nullptr;
}

const uclass_driver *lists_uclass_lookup(uclass_id id) {
  for (const uclass_driver &entry : uclass_driver_entries())
    if (entry.id == id) return &entry;
  return nullptr;
}

int device_bind_by_name(udevice *parent, bool pre_reloc_only, const driver_info *info, udevice **devp) {
  const driver *drv = lists_driver_lookup_name(info->name);
  if (!drv) return -ENOENT;
  if (pre_reloc_only && !(drv->flags & DRVF_PRE_RELOC)) return -EPERM;
  return device_bind(parent, drv, info->name, const_cast<void *>(info->plat), ofnode_null(), devp);
}

int lists_bind_drivers(udevice *parent, bool pre_reloc_only) {
  constexpr int kPasses = 10;
  int result = 0;
  for (int pass = 0; pass < kPasses; ++pass) {
    int err = bind_static_list(parent, pre_reloc_only);
    if (!result || result == -EAGAIN) result = err;
    if (err != -EAGAIN) break;  // no device needs another pass
  }
  return result;
}

int lists_bind_fdt(udevice *parent, ofnode node, udevice **devp, const driver *only, bool pre_reloc_only) {
  if (devp) *devp = nullptr;
  const char *name = ofnode_get_name(node);
  int length = 0;
  auto *compatibles = static_cast<const char *>(ofnode_get_property(node, "compatible", &length));
  if (!compatibles) {
    if (length == kPropertyNotFound) return 0;
    log_warning(LOGC_DM, "Device tree error at node '%s'\n", name);
    return length;
  }

  const char *end = compatibles + length;
  for (const char *compatible = compatibles; compatible < end;) {
    auto *terminator = static_cast<const char *>(memchr(compatible, 0, end - compatible));
    if (!terminator) break;  // damaged tree
    auto [drv, driver_data] = find_driver(compatible, only);
    compatible = terminator + 1;
    if (!drv) continue;
    if (pre_reloc_only && !ofnode_pre_reloc(node) && !(drv->flags & DRVF_PRE_RELOC)) return 0;
    udevice *dev;
    int err = device_bind_with_driver_data(parent, drv, name, driver_data, node, &dev);
    if (err == -ENODEV) continue;  // the driver declines this node
    if (err) {
      log_warning(LOGC_DM, "Error binding driver '%s': %d\n", drv->name, err);
      // Before relocation, the message isn't visible. The scan after relocation fails at the same node and stops the
      // start-up.
      return pre_reloc_only ? 0 : err;
    }
    if (devp) *devp = dev;
    return 0;
  }
  return 0;
}

}  // namespace tarn
