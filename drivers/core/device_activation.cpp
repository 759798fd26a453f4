// Activating bound devices and stopping them: decoding the device-tree node, probing, removing. Parents are activated
// before their children and removed after them.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/events/event.h"
#include "common/heap/heap.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/pinctrl/pinctrl.h"
#include "lib/error_codes.h"
#include "lifecycle.h"

namespace tarn {
namespace {

int notify(event_t type, udevice *dev) {
  event_dm data{dev};
  return event_notify(type, &data, sizeof data);
}

void *allocate_private_data(int size, u32 flags) {
  if (!(flags & DRVF_DMA_PRIV)) return calloc(1, size);
  return dma_zeroed(size).release();
}

struct PrivateBlock {
  void *udevice::*block;
  int size;
  u32 flags;
};

// A block of size 0 is neither allocated nor freed here: the driver may have set the pointer to its own memory.
struct PrivateBlocks {
  explicit PrivateBlocks(const udevice *dev)
      : all{{&udevice::priv_, dev->driver->priv_auto, dev->driver->flags},
            {&udevice::uclass_priv_, dev->uclass->uc_drv->per_device_auto, dev->uclass->uc_drv->flags},
            {&udevice::parent_priv_, dev->parent ? child_priv_size(dev->parent) : 0, dev->driver->flags}} {}
  PrivateBlock all[3];
};

int decode(udevice *dev) {
  if (dev->parent) {
    if (int err = device_of_to_plat(dev->parent)) return err;
    if (dev->flags_ & DEVF_PLAT_DECODED) return 0;
  }
  for (auto &[block, size, flags] : PrivateBlocks{dev}.all)
    if (size && !(dev->*block) && !(dev->*block = allocate_private_data(size, flags))) return -ENOMEM;
  if (dev_has_ofnode(dev))
    if (int err = call_hook(dev->driver->of_to_plat, dev)) return err;
  dev->flags_ |= DEVF_PLAT_DECODED;
  return 0;
}

int run_probe_hooks(udevice *dev) {
  if (int err = uclass_pre_probe_device(dev)) return err;
  if (dev->parent)
    if (int err = call_hook(dev->parent->driver->child_pre_probe, dev)) return err;
  if (dev_has_ofnode(dev))
    if (int err = clk_set_defaults(dev, CLK_DEFAULTS_PRE)) return err;
  if (int err = call_hook(dev->driver->probe, dev)) return err;
  int err = uclass_post_probe_device(dev);
  if (err && device_remove(dev, DM_REMOVE_NORMAL))
    log_warning(LOGC_DM, "%s: Device '%s' failed to remove on error path\n", "device_probe", dev->name);
  return err;
}

int wake_parent(udevice *dev) {
  if (int err = device_of_to_plat(dev)) return err;
  return dev->parent ? device_probe(dev->parent) : 0;
}

int activate(udevice *dev) {
  // Set early, so that a hook which looks this device up does not probe it again.
  dev->flags_ |= DEVF_ACTIVE;
  bool is_pin_controller = device_get_uclass_id(dev) == UCLASS_PINCTRL;
  if (dev->parent && !is_pin_controller) pinctrl_select_state(dev, "default");
  if (int err = run_probe_hooks(dev)) {
    // The driver may have probed children before it failed; they use its private data and must stop first.
    if (device_chld_remove(dev, nullptr, DM_REMOVE_NORMAL))
      log_warning(LOGC_DM, "%s: Device '%s' failed to remove on error path\n", "device_probe", dev->name);
    return err;
  }
  if (dev->parent && is_pin_controller) pinctrl_select_state(dev, "default");
  return 0;
}

// Returns 0 if a removal with these flags includes devices of this driver, otherwise an error that tells why not.
int selected_for_removal(const driver *drv, uint flags) {
  if (flags & DM_REMOVE_NORMAL) return 0;
  if (flags & DM_REMOVE_NON_VITAL && drv->flags & DRVF_VITAL) return -EPROBE_DEFER;
  if (flags & DM_REMOVE_ACTIVE_ALL && !(drv->flags & flags)) return -EKEYREJECTED;
  return 0;
}

}  // namespace

void device_free(udevice *dev) {
  for (auto &[block, size, flags] : PrivateBlocks{dev}.all) {
    if (!size) continue;
    free(dev->*block);
    dev->*block = nullptr;
  }
  dev->flags_ &= ~DEVF_PLAT_DECODED;
}

int device_of_to_plat(udevice *dev) {
  if (!dev) return -EINVAL;
  if (dev->flags_ & DEVF_PLAT_DECODED) return 0;
  int err = decode(dev);
  if (err) device_free(dev);
  return err;
}

int device_probe(udevice *dev) {
  if (!dev) return -EINVAL;
  if (device_active(dev)) return 0;
  if (int err = notify(EVT_DM_PRE_PROBE, dev)) return err;
  int err = wake_parent(dev);
  if (device_active(dev)) return err;  // the parent's hooks have probed it
  if (!err) err = activate(dev);
  if (err) {
    dev->flags_ &= ~DEVF_ACTIVE;
    device_free(dev);
    return err;
  }
  return notify(EVT_DM_POST_PROBE, dev);
}

int device_chld_remove(udevice *dev, const driver *drv, uint flags) {
  if (!dev) return -EINVAL;
  // The operating system is started even if a device can't be removed, so go on with its siblings.
  const bool goes_on = flags & DM_REMOVE_ACTIVE_ALL;
  int result = 0;
  for (udevice &child : children(dev)) {
    if (drv && child.driver != drv) continue;
    int err = device_remove(&child, flags);
    if (!err || err == -EKEYREJECTED) continue;
    if (err != -EPROBE_DEFER && !goes_on) return err;
    if (!result || result == -EPROBE_DEFER) result = err;
  }
  return result;
}

int device_remove(udevice *dev, uint flags) {
  if (!dev) return -EINVAL;
  if (!device_active(dev)) return 0;
  if (int err = notify(EVT_DM_PRE_REMOVE, dev)) return err;
  if (int err = device_chld_remove(dev, nullptr, flags); err && err != -EKEYREJECTED) return err;
  if (int err = selected_for_removal(dev->driver, flags)) return err;
  if (int err = uclass_pre_remove_device(dev)) return err;

  static constexpr char kChildrenGone[] = "%s: Device '%s' failed to remove, but children are gone\n";
  if (int err = call_hook(dev->driver->remove, dev)) {
    log_warning(LOGC_DM, kChildrenGone, __func__, dev->name);
    return err;
  }
  if (dev->parent && call_hook(dev->parent->driver->child_post_remove, dev))
    log_warning(LOGC_DM, "%s: Device '%s' failed child_post_remove()", __func__, dev->name);
  device_free(dev);
  dev->flags_ &= ~DEVF_ACTIVE;
  int err = notify(EVT_DM_POST_REMOVE, dev);
  if (err) log_warning(LOGC_DM, kChildrenGone, __func__, dev->name);
  return err;
}

int dm_remove_devices_flags(uint flags) {
  device_remove(dm_root(), flags);
  return 0;
}

}  // namespace tarn
