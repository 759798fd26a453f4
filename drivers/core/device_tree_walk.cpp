// Finding devices by their position in the tree of devices.
#include <string_view>

#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

udevice *first_child(const udevice *parent) {
  if (list_empty(&parent->child_head)) return nullptr;
  return container_of<&udevice::sibling_node>(parent->child_head.next);
}

udevice *next_sibling(const udevice *dev) {
  if (!dev->parent || dev->sibling_node.next == &dev->parent->child_head) return nullptr;
  return container_of<&udevice::sibling_node>(dev->sibling_node.next);
}

int probe_found(udevice *dev, udevice **devp) {
  if (!dev) return -ENODEV;
  if (int err = device_probe(dev)) return err;
  *devp = dev;
  return 0;
}

udevice *find_by_ofnode(udevice *dev, ofnode node) {
  if (dev->node_ == node) return dev;
  for (udevice &child : children(dev))
    if (udevice *found = find_by_ofnode(&child, node)) return found;
  return nullptr;
}

}  // namespace

int device_find_first_child(const udevice *parent, udevice **devp) {
  *devp = first_child(parent);
  return 0;
}

int device_find_next_child(udevice **devp) {
  *devp = next_sibling(*devp);
  return 0;
}

int device_first_child_err(udevice *parent, udevice **devp) { return probe_found(first_child(parent), devp); }
int device_next_child_err(udevice **devp) { return probe_found(next_sibling(*devp), devp); }

int device_find_first_child_by_uclass(const udevice *parent, uclass_id id, udevice **devp) {
  *devp = nullptr;
  for (udevice &child : children(parent)) {
    if (device_get_uclass_id(&child) != id) continue;
    *devp = &child;
    return 0;
  }
  return -ENODEV;
}

int device_find_child_by_namelen(const udevice *parent, const char *name, int len, udevice **devp) {
  *devp = nullptr;
  for (udevice &child : children(parent)) {
    if (child.name != std::string_view(name, len)) continue;
    *devp = &child;
    return 0;
  }
  return -ENODEV;
}

int device_find_child_by_name(const udevice *parent, const char *name, udevice **devp) {
  return device_find_child_by_namelen(parent, name, std::string_view(name).size(), devp);
}

bool device_has_active_children(const udevice *dev) {
  for (udevice &child : children(dev))
    if (device_active(&child)) return true;
  return false;
}

bool device_is_last_sibling(const udevice *dev) { return dev->parent && !next_sibling(dev); }

int device_get_decendent_count(const udevice *dev) {
  int count = 1;
  for (udevice &child : children(dev)) count += device_get_decendent_count(&child);
  return count;
}

bool device_is_compatible(const udevice *dev, const char *compat) {
  return ofnode_device_is_compatible(dev_ofnode(dev), compat);
}

int device_find_global_by_ofnode(ofnode node, udevice **devp) {
  udevice *root = dm_root();
  *devp = root ? find_by_ofnode(root, node) : nullptr;
  return *devp ? 0 : -ENOENT;
}

int device_get_global_by_ofnode(ofnode node, udevice **devp) {
  udevice *dev;
  if (int err = device_find_global_by_ofnode(node, &dev)) return err;
  return probe_found(dev, devp);
}

}  // namespace tarn
