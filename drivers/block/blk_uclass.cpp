// The class of block devices: their numbering and creation, and the entry points that move blocks through the cache.
#include <bit>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kDeviceNameSize = 30;

// A disk without a readable table is usable all the same, so nothing here makes the probe fail.
int blk_post_probe(udevice *dev) {
  part_init(uclass_plat<blk_desc>(dev));
  (void)part_create_block_devices(dev);
  return 0;
}

// Gives the number to a new device by moving the one that holds it.
int free_devnum(uclass_id id, int devnum) {
  udevice *holder;
  int err = blk_find_device(id, devnum, &holder);
  if (err) return err == -ENODEV ? 0 : err;
  int new_number = blk_next_free_devnum(id);
  if (new_number < 0) return new_number;
  blkcache_invalidate(id, devnum);
  blkcache_invalidate(id, new_number);
  uclass_plat<blk_desc>(holder)->devnum = new_number;
  return 0;
}

}  // namespace

ulong blk_read(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  const auto *ops = driver_ops<blk_ops>(dev);
  if (!ops || !ops->read) return -ENOSYS;
  const auto *desc = uclass_plat<blk_desc>(dev);
  if (blkcache_read(desc->uclass_id, desc->devnum, start, blkcnt, desc->blksz, buffer)) return blkcnt;
  ulong done = ops->read(dev, start, blkcnt, buffer);
  if (done == blkcnt) blkcache_fill(desc->uclass_id, desc->devnum, start, blkcnt, desc->blksz, buffer);
  return done;
}

ulong blk_write(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  const auto *ops = driver_ops<blk_ops>(dev);
  if (!ops || !ops->write) return -ENOSYS;
  const auto *desc = uclass_plat<blk_desc>(dev);
  blkcache_invalidate(desc->uclass_id, desc->devnum);
  return ops->write(dev, start, blkcnt, buffer);
}

ulong blk_erase(udevice *dev, lbaint_t start, lbaint_t blkcnt) {
  const auto *ops = driver_ops<blk_ops>(dev);
  if (!ops || !ops->erase) return -ENOSYS;
  const auto *desc = uclass_plat<blk_desc>(dev);
  blkcache_invalidate(desc->uclass_id, desc->devnum);
  return ops->erase(dev, start, blkcnt);
}

ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  return blk_read(desc->bdev, start, blkcnt, buffer);
}
ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  return blk_write(desc->bdev, start, blkcnt, buffer);
}
ulong blk_derase(blk_desc *desc, lbaint_t start, lbaint_t blkcnt) { return blk_erase(desc->bdev, start, blkcnt); }

int blk_select_hwpart(udevice *dev, int hwpart) {
  const auto *ops = driver_ops<blk_ops>(dev);
  if (!ops) return -ENOSYS;
  return ops->select_hwpart ? ops->select_hwpart(dev, hwpart) : 0;
}

int blk_dselect_hwpart(blk_desc *desc, int hwpart) { return blk_select_hwpart(desc->bdev, hwpart); }

int blk_select_hwpart_devnum(uclass_id id, int devnum, int hwpart) {
  udevice *dev;
  if (int err = blk_get_device(id, devnum, &dev)) return err;
  return blk_select_hwpart(dev, hwpart);
}

int blk_create_device(udevice *parent, const char *drv_name, const char *name, uclass_id id, int devnum, ulong blksz,
                      lbaint_t lba, udevice **devp) {
  if (devnum == -1) devnum = blk_next_free_devnum(id);
  else if (int err = free_devnum(id, devnum)) return err;
  if (devnum < 0) return devnum;

  udevice *dev;
  if (int err = device_bind_driver(parent, drv_name, name, &dev)) return err;
  auto *desc = uclass_plat<blk_desc>(dev);
  desc->uclass_id = id;
  desc->blksz = blksz;
  desc->log2blksz = std::bit_width(blksz) - 1;
  desc->part_type = PART_TYPE_UNKNOWN;
  desc->bdev = dev;
  desc->devnum = devnum;
  desc->lba = lba;
  *devp = dev;
  return 0;
}

int blk_create_devicef(udevice *parent, const char *drv_name, const char *name, uclass_id id, int devnum, ulong blksz,
                       lbaint_t lba, udevice **devp) {
  char text[kDeviceNameSize];
  snprintf(text, sizeof text, "%s.%s", parent->name, name);
  HeapPtr<char> owned{strdup(text)};
  if (!owned) return -ENOMEM;
  udevice *dev;
  if (int err = blk_create_device(parent, drv_name, owned.get(), id, devnum, blksz, lba, &dev)) return err;
  owned.release();
  device_set_name_alloced(dev);
  *devp = dev;
  return 0;
}

int blk_probe_or_unbind(udevice *dev) {
  int err = device_probe(dev);
  if (err) device_unbind(dev);
  return err;
}

UCLASS_DRIVER(blk) = {
    .name = "blk",
    .id = UCLASS_BLK,
    .post_probe = blk_post_probe,
    .pre_remove = part_remove_block_devices,
    .per_device_plat_auto = sizeof(blk_desc),
};

}  // namespace tarn
