// A device's record: creating it (binding), destroying it (unbinding) and reading it. What happens between the two,
// probing and removing, is in device_activation.cpp.
#include "drivers/core/device.h"

#include "common/console/log.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "lifecycle.h"

namespace tarn {
namespace {

void *attached_data(const udevice *dev, void *udevice::*block, const char *accessor) {
  if (dev) return dev->*block;
  log_warning(LOGC_DM, "%s: null device\n", accessor);
  return nullptr;
}

int choose_sequence_number(udevice *dev) {
  const uclass_driver *class_driver = dev->uclass->uc_drv;
  int number;
  if (class_driver->flags & UCF_SEQ_ALIAS && class_driver->name && dev_has_ofnode(dev) &&
      !dev_read_alias_seq(dev, &number))
    return number;
  return class_driver->flags & UCF_NO_AUTO_SEQ ? -1 : uclass_find_next_free_seq(dev->uclass);
}

bool allocate_platform_data(udevice *dev, void *udevice::*block, int size, device_flags owner_flag) {
  if (!size) return true;
  if (!(dev->*block = calloc(1, size))) return false;
  dev->flags_ |= owner_flag;
  return true;
}

void free_platform_data(udevice *dev) {
  constexpr struct {
    device_flags owner_flag;
    void *udevice::*block;
  } kBlocks[] = {{DEVF_OWNS_PLAT, &udevice::plat_},
                 {DEVF_OWNS_UCLASS_PLAT, &udevice::uclass_plat_},
                 {DEVF_OWNS_PARENT_PLAT, &udevice::parent_plat_}};
  for (auto &[owner_flag, block] : kBlocks) {
    if (!(dev->flags_ & owner_flag)) continue;
    free(dev->*block);
    dev->*block = nullptr;
  }
}

int run_bind_hooks(udevice *dev) {
  const driver *drv = dev->driver;
  if (int err = call_hook(drv->bind, dev)) {
    // The hook may have bound children before it failed; they must not outlive their parent.
    device_chld_unbind(dev, nullptr);
    return err;
  }
  int err = dev->parent ? call_hook(dev->parent->driver->child_post_bind, dev) : 0;
  if (!err) err = call_hook(dev->uclass->uc_drv->post_bind, dev);
  if (!err) return 0;
  device_chld_unbind(dev, nullptr);
  if (call_hook(drv->unbind, dev))
    log_warning(LOGC_DM, "unbind() method failed on dev '%s' on error path\n", dev->name);
  return err;
}

int create(udevice *parent, const driver *drv, const char *name, void *plat, ulong driver_data, ofnode node,
           udevice **devp) {
  if (devp) *devp = nullptr;
  if (!name) return -EINVAL;
  uclass *uc;
  if (int err = uclass_get(drv->id, &uc)) return err;

  auto record = HeapPtr<udevice>::zeroed();
  if (!record) return -ENOMEM;
  udevice *dev = record.get();
  INIT_LIST_HEAD(&dev->uclass_node);
  INIT_LIST_HEAD(&dev->child_head);
  INIT_LIST_HEAD(&dev->sibling_node);
  dev->driver = drv;
  dev->name = name;
  dev->plat_ = plat;
  dev->driver_data = driver_data;
  dev->node_ = node;
  dev->parent = parent;
  dev->uclass = uc;
  dev->seq_ = -1;
  dev->seq_ = choose_sequence_number(dev);

  ScopeExit undo{[dev] {
    list_del(&dev->sibling_node);
    free_platform_data(dev);
  }};
  if (!allocate_platform_data(dev, &udevice::plat_, plat ? 0 : drv->plat_auto, DEVF_OWNS_PLAT) ||
      !allocate_platform_data(dev, &udevice::uclass_plat_, uc->uc_drv->per_device_plat_auto, DEVF_OWNS_UCLASS_PLAT) ||
      !allocate_platform_data(dev, &udevice::parent_plat_, parent ? child_plat_size(parent) : 0, DEVF_OWNS_PARENT_PLAT))
    return -ENOMEM;
  if (parent) list_add_tail(&dev->sibling_node, &parent->child_head);
  if (int err = uclass_bind_device(dev)) return err;
  if (int err = run_bind_hooks(dev)) {
    if (uclass_unbind_device(dev)) log_warning(LOGC_DM, "Failed to unbind dev '%s' on error path\n", dev->name);
    return err;
  }

  undo.dismiss();
  if (devp) *devp = dev;
  record.release()->flags_ |= DEVF_BOUND;
  return 0;
}

// Warns about a node that fails: this stops the start-up, so the author of the device tree must learn which node it is.
int bind(udevice *parent, const driver *drv, const char *name, void *plat, ulong driver_data, ofnode node,
         udevice **devp) {
  int err = create(parent, drv, name, plat, driver_data, node, devp);
  if (!err || err == -ENODEV || !ofnode_valid(node)) return err;  // the driver may decline a node
  char path[200];
  log_warning(LOGC_DM, "Device tree node '%s' can't be used: %dE\n",
              ofnode_get_path(node, path, sizeof path) ? name : path, err);
  return err;
}

}  // namespace

void *dev_get_plat(const udevice *dev) { return attached_data(dev, &udevice::plat_, __func__); }
void *dev_get_parent_plat(const udevice *dev) { return attached_data(dev, &udevice::parent_plat_, __func__); }
void *dev_get_uclass_plat(const udevice *dev) { return attached_data(dev, &udevice::uclass_plat_, __func__); }
void *dev_get_priv(const udevice *dev) { return attached_data(dev, &udevice::priv_, __func__); }
void *dev_get_uclass_priv(const udevice *dev) { return attached_data(dev, &udevice::uclass_priv_, __func__); }
void *dev_get_parent_priv(const udevice *dev) { return attached_data(dev, &udevice::parent_priv_, __func__); }

void dev_set_priv(udevice *dev, void *priv) { dev->priv_ = priv; }
void dev_set_parent_priv(udevice *dev, void *priv) { dev->parent_priv_ = priv; }
void dev_set_uclass_priv(udevice *dev, void *priv) { dev->uclass_priv_ = priv; }
void dev_set_plat(udevice *dev, void *plat) { dev->plat_ = plat; }
void dev_set_parent_plat(udevice *dev, void *plat) { dev->parent_plat_ = plat; }
void dev_set_uclass_plat(udevice *dev, void *plat) { dev->uclass_plat_ = plat; }

udevice *dev_get_parent(const udevice *dev) { return dev->parent; }
ulong dev_get_driver_data(const udevice *dev) { return dev->driver_data; }
const void *dev_get_driver_ops(const udevice *dev) { return dev ? dev->driver->ops : nullptr; }
uclass_id device_get_uclass_id(const udevice *dev) { return dev->uclass->uc_drv->id; }
const char *dev_get_uclass_name(const udevice *dev) { return dev ? dev->uclass->uc_drv->name : nullptr; }

int device_bind(udevice *parent, const driver *drv, const char *name, void *plat, ofnode node, udevice **devp) {
  return bind(parent, drv, name, plat, 0, node, devp);
}

int device_bind_with_driver_data(udevice *parent, const driver *drv, const char *name, ulong driver_data, ofnode node,
                                 udevice **devp) {
  return bind(parent, drv, name, nullptr, driver_data, node, devp);
}

int device_bind_driver_to_node(udevice *parent, const char *drv_name, const char *dev_name, ofnode node,
                               udevice **devp) {
  const driver *drv = lists_driver_lookup_name(drv_name);
  return drv ? bind(parent, drv, dev_name, nullptr, 0, node, devp) : -ENOENT;
}

int device_bind_driver(udevice *parent, const char *drv_name, const char *dev_name, udevice **devp) {
  return device_bind_driver_to_node(parent, drv_name, dev_name, ofnode_null(), devp);
}

int device_set_name(udevice *dev, const char *name) {
  char *copy = strdup(name);
  if (!copy) return -ENOMEM;
  dev->name = copy;
  device_set_name_alloced(dev);
  return 0;
}

void device_set_name_alloced(udevice *dev) { dev->flags_ |= DEVF_NAME_OWNED; }

int device_reparent(udevice *dev, udevice *new_parent) {
  list_del(&dev->sibling_node);
  list_add_tail(&dev->sibling_node, &new_parent->child_head);
  dev->parent = new_parent;
  return 0;
}

int device_chld_unbind(udevice *dev, const driver *drv) {
  if (!dev) return -EINVAL;
  int result = 0;
  for (udevice &child : children(dev)) {
    if (drv && child.driver != drv) continue;
    const char *name = child.name;
    int err = device_unbind(&child);
    if (!err) continue;
    log_warning(LOGC_DM, "device '%s' failed to unbind\n", name);
    if (!result) result = err;
  }
  return result;
}

int device_unbind(udevice *dev) {
  if (!dev || device_active(dev) || !(dev->flags_ & DEVF_BOUND)) return -EINVAL;
  if (int err = call_hook(dev->driver->unbind, dev)) return err;
  if (int err = device_chld_unbind(dev, nullptr)) return err;
  if (int err = uclass_pre_unbind_device(dev)) return err;
  free_platform_data(dev);
  if (int err = uclass_unbind_device(dev)) return err;
  list_del(&dev->sibling_node);
  if (dev->flags_ & DEVF_NAME_OWNED) free(const_cast<char *>(dev->name));
  free(dev);
  return 0;
}

}  // namespace tarn
