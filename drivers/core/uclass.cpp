// Device classes: creating them on first use, numbering their devices, and the lookups by which devices are found.
#include "drivers/core/uclass.h"

#include <algorithm>
#include <string_view>

#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "lifecycle.h"

namespace tarn {
namespace {

int create_class(const uclass_driver *class_driver, uclass **ucp) {
  auto uc = HeapPtr<uclass>::zeroed();
  if (!uc) return -ENOMEM;
  HeapPtr<char> priv;
  if (class_driver->priv_auto) priv = HeapPtr<char>::zeroed(class_driver->priv_auto);
  if (class_driver->priv_auto && !priv) return -ENOMEM;
  uc->priv_ = priv.get();
  uc->uc_drv = class_driver;
  INIT_LIST_HEAD(&uc->dev_head);
  list_add(&uc->sibling_node, gd->uclass_root);
  if (class_driver->init) {
    if (int err = class_driver->init(uc.get())) {
      list_del(&uc->sibling_node);
      return err;
    }
  }
  priv.release();
  *ucp = uc.release();
  return 0;
}

// The first device of the class, in bind order, that satisfies the condition.
template <class Condition>
int find_device(uclass_id id, udevice **devp, Condition condition) {
  uclass *uc;
  if (int err = uclass_get(id, &uc)) return err;
  for (udevice &dev : devices(uc)) {
    if (!condition(&dev)) continue;
    *devp = &dev;
    return 0;
  }
  return -ENODEV;
}

// Last step of every `get` lookup: `found` is the result of the search that has set `dev`. `dev` is a reference,
// because the arguments may be evaluated in any order.
int probe_found(int found, udevice *const &dev, udevice **devp) {
  if (found) return found;
  if (int err = device_probe(dev)) return err;
  *devp = dev;
  return 0;
}

}  // namespace

int uclass_get(uclass_id id, uclass **ucp) {
  if (!gd->uclass_root) return -EDEADLK;
  *ucp = uclass_find(id);
  if (*ucp) return 0;
  const uclass_driver *class_driver = lists_uclass_lookup(id);
  return class_driver ? create_class(class_driver, ucp) : -EPFNOSUPPORT;
}

uclass *uclass_find(uclass_id id) {
  if (!gd->dm_root) return nullptr;
  for (uclass &uc : list_range<&uclass::sibling_node>(gd->uclass_root))
    if (uc.uc_drv->id == id) return &uc;
  return nullptr;
}

const char *uclass_get_name(uclass_id id) {
  uclass *uc;
  return uclass_get(id, &uc) ? nullptr : uc->uc_drv->name;
}

void *uclass_get_priv(const uclass *uc) { return uc->priv_; }

uclass_id uclass_get_by_namelen(const char *name, int len) {
  // Host and device controllers both have a class named "usb". The host's, which has the lower id, is meant.
  uclass_id found = UCLASS_INVALID;
  for (const uclass_driver &entry : uclass_driver_entries())
    if (entry.name == std::string_view(name, len) && uint(entry.id) < uint(found)) found = entry.id;
  return found;
}

uclass_id uclass_get_by_name(const char *name) { return uclass_get_by_namelen(name, std::string_view(name).size()); }

int uclass_get_count() {
  int count = 0;
  if (gd->dm_root)
    for ([[maybe_unused]] uclass &uc : list_range<&uclass::sibling_node>(gd->uclass_root)) ++count;
  return count;
}

list_range<&udevice::uclass_node> devices(uclass_id id) {
  static constexpr list_head kNone{};
  uclass *uc;
  return list_range<&udevice::uclass_node>(uclass_get(id, &uc) ? &kNone : &uc->dev_head);
}

int uclass_id_count(uclass_id id) {
  int count = 0;
  for ([[maybe_unused]] udevice &dev : devices(id)) ++count;
  return count;
}

int dev_get_uclass_index(udevice *dev, uclass **ucp) {
  int index = 0;
  for (udevice &other : devices(dev->uclass)) {
    if (&other == dev) {
      if (ucp) *ucp = dev->uclass;
      return index;
    }
    ++index;
  }
  return -ENODEV;
}

int uclass_bind_device(udevice *dev) {
  list_add_tail(&dev->uclass_node, &dev->uclass->dev_head);
  int err = dev->parent ? call_hook(dev->parent->uclass->uc_drv->child_post_bind, dev) : 0;
  if (err) list_del(&dev->uclass_node);
  return err;
}

int uclass_pre_unbind_device(udevice *dev) { return call_hook(dev->uclass->uc_drv->pre_unbind, dev); }

int uclass_unbind_device(udevice *dev) {
  list_del(&dev->uclass_node);
  return 0;
}

int uclass_pre_probe_device(udevice *dev) {
  if (int err = call_hook(dev->uclass->uc_drv->pre_probe, dev)) return err;
  return dev->parent ? call_hook(dev->parent->uclass->uc_drv->child_pre_probe, dev) : 0;
}

int uclass_post_probe_device(udevice *dev) {
  if (dev->parent)
    if (int err = call_hook(dev->parent->uclass->uc_drv->child_post_probe, dev)) return err;
  return call_hook(dev->uclass->uc_drv->post_probe, dev);
}

int uclass_pre_remove_device(udevice *dev) { return call_hook(dev->uclass->uc_drv->pre_remove, dev); }

int uclass_find_next_free_seq(uclass *uc) {
  // Without aliases, numbers are assigned in the order of the list.
  if (!(uc->uc_drv->flags & UCF_SEQ_ALIAS))
    return list_empty(&uc->dev_head) ? 0 : container_of<&udevice::uclass_node>(uc->dev_head.prev)->seq_ + 1;
  // Numbers that aliases claim are never handed out, even when the aliased device is bound later.
  int highest = dev_read_alias_highest_id(uc->uc_drv->name);
  for (udevice &dev : devices(uc)) highest = std::max(highest, dev.seq_);
  return highest + 1;
}

int uclass_find_device(uclass_id id, int index, udevice **devp) {
  *devp = nullptr;
  return find_device(id, devp, [&](const udevice *) { return index-- == 0; });
}

int uclass_get_device(uclass_id id, int index, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device(id, index, &dev), dev, devp);
}

int uclass_find_first_device(uclass_id id, udevice **devp) {
  *devp = nullptr;
  int err = find_device(id, devp, [](const udevice *) { return true; });
  return err == -ENODEV ? 0 : err;
}

int uclass_find_next_device(udevice **devp) {
  const udevice *dev = *devp;
  *devp = dev->uclass_node.next == &dev->uclass->dev_head ? nullptr
                                                          : container_of<&udevice::uclass_node>(dev->uclass_node.next);
  return 0;
}

int uclass_find_device_by_namelen(uclass_id id, const char *name, int len, udevice **devp) {
  *devp = nullptr;
  if (!name) return -EINVAL;
  return find_device(id, devp, [&](const udevice *dev) { return dev->name == std::string_view(name, len); });
}

int uclass_find_device_by_name(uclass_id id, const char *name, udevice **devp) {
  return uclass_find_device_by_namelen(id, name, name ? std::string_view(name).size() : 0, devp);
}

int uclass_get_device_by_name(uclass_id id, const char *name, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_name(id, name, &dev), dev, devp);
}

int uclass_find_device_by_seq(uclass_id id, int seq, udevice **devp) {
  *devp = nullptr;
  if (seq == -1) return -ENODEV;
  return find_device(id, devp, [&](const udevice *dev) { return dev->seq_ == seq; });
}

int uclass_get_device_by_seq(uclass_id id, int seq, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_seq(id, seq, &dev), dev, devp);
}

int uclass_find_device_by_of_offset(uclass_id id, int node, udevice **devp) {
  *devp = nullptr;
  if (node < 0) return -ENODEV;
  return find_device(id, devp, [&](const udevice *dev) { return ofnode_to_offset(dev_ofnode(dev)) == node; });
}

int uclass_get_device_by_of_offset(uclass_id id, int node, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_of_offset(id, node, &dev), dev, devp);
}

int uclass_find_device_by_ofnode(uclass_id id, ofnode node, udevice **devp) {
  *devp = nullptr;
  if (!ofnode_valid(node)) return -ENODEV;
  return find_device(id, devp, [&](const udevice *dev) { return dev_ofnode(dev) == node; });
}

int uclass_get_device_by_ofnode(uclass_id id, ofnode node, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_ofnode(id, node, &dev), dev, devp);
}

int uclass_find_device_by_phandle_id(uclass_id id, uint phandle, udevice **devp) {
  return find_device(id, devp,
                     [&](const udevice *dev) { return dev_has_ofnode(dev) && uint(dev_read_phandle(dev)) == phandle; });
}

int uclass_get_device_by_phandle_id(uclass_id id, uint phandle, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_phandle_id(id, phandle, &dev), dev, devp);
}

int uclass_find_device_by_phandle(uclass_id id, udevice *parent, const char *name, udevice **devp) {
  *devp = nullptr;
  int phandle = int(dev_read_u32_default(parent, name, -1));
  if (phandle <= 0) return -ENOENT;
  return uclass_find_device_by_phandle_id(id, phandle, devp);
}

int uclass_get_device_by_phandle(uclass_id id, udevice *parent, const char *name, udevice **devp) {
  *devp = nullptr;
  udevice *dev;
  return probe_found(uclass_find_device_by_phandle(id, parent, name, &dev), dev, devp);
}

int uclass_get_device_by_driver(uclass_id id, const driver *drv, udevice **devp) {
  udevice *dev;
  return probe_found(find_device(id, &dev, [&](const udevice *each) { return each->driver == drv; }), dev, devp);
}

int uclass_first_device_drvdata(uclass_id id, ulong driver_data, udevice **devp) {
  if (find_device(id, devp, [&](const udevice *dev) { return dev->driver_data == driver_data; })) return -ENODEV;
  return device_probe(*devp);
}

void uclass_first_device(uclass_id id, udevice **devp) {
  uclass_find_first_device(id, devp);
  while (*devp && device_probe(*devp)) uclass_find_next_device(devp);
}

void uclass_next_device(udevice **devp) {
  do uclass_find_next_device(devp);
  while (*devp && device_probe(*devp));
}

void uclass_probe_all(uclass_id id) {
  for ([[maybe_unused]] udevice &dev : probed_devices(id)) {
  }
}

int uclass_first_device_check(uclass_id id, udevice **devp) {
  if (int err = uclass_find_first_device(id, devp)) return err;
  return *devp ? device_probe(*devp) : 0;
}

int uclass_next_device_check(udevice **devp) {
  uclass_find_next_device(devp);
  return *devp ? device_probe(*devp) : 0;
}

int uclass_first_device_err(uclass_id id, udevice **devp) {
  if (int err = uclass_first_device_check(id, devp)) return err;
  return *devp ? 0 : -ENODEV;
}

// Each device class is also a category of log messages.
static_assert(int{LOGC_NONE} == UCLASS_COUNT);
LOG_CLASSES(uclass) = {
    .name = [](int category) { return uclass_get_name(uclass_id(category)); },
    .find = [](const char *name) { return int(uclass_get_by_name(name)); },
};

}  // namespace tarn
