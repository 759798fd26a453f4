// The class of block devices: their numbering and creation, and the entry points that move blocks through the cache.
#include <bit>
#include <span>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Numbers block devices within their class, creates them and passes reads, writes and erases on to
// their drivers. The platform data of a device is an array of descriptors, one per hardware
// partition, and a transfer starts by selecting the one its descriptor names. Reads then try the
// block cache before the driver. Writes and erases first discard the device's cached blocks and
// its known partition table and raise the change counter, so that nothing stale outlives them.
constexpr size_t kDeviceNameSize = 30;

// Rises with probes, writes and erases. It can wrap around, so compare a remembered value for
// equality only.
constinit u32 changes = 1;

auto records(udevice *dev) { return std::span{uclass_plat<blk_desc>(dev), kHardwarePartitions}; }

// A disk without a readable table is usable all the same, so nothing here makes the probe fail.
int blk_post_probe(udevice *dev) {
  blk_count_change();
  part_init(uclass_plat<blk_desc>(dev));
  (void)part_create_block_devices(dev);
  return 0;
}

// Frees the number for a new device: a device that has it gets another one.
int free_devnum(uclass_id id, int devnum) {
  udevice *holder;
  int err = blk_find_device(id, devnum, &holder);
  // -ENODEV is the good case: nobody holds the number, so nothing has to move.
  if (err) return err == -ENODEV ? 0 : err;
  // If 0 is wanted but taken and 3 is the next free number, the holder becomes 3 and the new
  // device gets 0.
  int new_number = blk_next_free_devnum(id);
  if (new_number < 0) return new_number;
  // Cached blocks are looked up by class and number, so entries left under either number could be
  // served for the wrong device after the renumbering.
  blkcache_invalidate(id, devnum);
  blkcache_invalidate(id, new_number);
  // Each descriptor has its own copy of the number and uses it as cache key, so all hardware
  // partitions must change together.
  for (blk_desc &desc : records(holder)) desc.devnum = new_number;
  return 0;
}

// Selects the descriptor's hardware partition, as another one may have been used last.
int switch_to_area(const blk_desc *desc) {
  const auto *ops = driver_ops<blk_ops>(desc->bdev);
  return ops->select_hwpart ? ops->select_hwpart(desc->bdev, desc->hwpart) : 0;
}

// Writes or erases.
template <class Slot, class... Buffer>
ulong change(blk_desc *desc, Slot slot, lbaint_t start, lbaint_t blkcnt, Buffer... buffer) {
  const auto *ops = driver_ops<blk_ops>(desc->bdev);
  // The negative code becomes a huge ulong, so callers have to compare the result with blkcnt
  // instead of testing it for zero.
  if (!ops || !(ops->*slot)) return -ENOSYS;
  if (switch_to_area(desc)) return 0;
  // Done before the driver runs, as even a failed transfer may have altered some blocks.
  blk_forget(desc);
  blk_count_change();
  return (ops->*slot)(desc->bdev, start, blkcnt, buffer...);
}

}  // namespace

ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  const auto *ops = driver_ops<blk_ops>(desc->bdev);
  if (!ops || !ops->read) return -ENOSYS;
  if (switch_to_area(desc)) return 0;  // first, as the cache only holds blocks of the selected hardware partition
  if (blkcache_read(desc->uclass_id, desc->devnum, start, blkcnt, desc->blksz, buffer)) return blkcnt;
  ulong done = ops->read(desc->bdev, start, blkcnt, buffer);
  // After a short read the end of the buffer may not come from the device, so nothing of it is
  // cached.
  if (done == blkcnt) blkcache_fill(desc->uclass_id, desc->devnum, start, blkcnt, desc->blksz, buffer);
  return done;
}

ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  return change(desc, &blk_ops::write, start, blkcnt, buffer);
}

ulong blk_derase(blk_desc *desc, lbaint_t start, lbaint_t blkcnt) {
  return change(desc, &blk_ops::erase, start, blkcnt);
}

ulong blk_read(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  return blk_dread(uclass_plat<blk_desc>(dev), start, blkcnt, buffer);
}
ulong blk_write(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  return blk_dwrite(uclass_plat<blk_desc>(dev), start, blkcnt, buffer);
}
ulong blk_erase(udevice *dev, lbaint_t start, lbaint_t blkcnt) {
  return blk_derase(uclass_plat<blk_desc>(dev), start, blkcnt);
}

u32 blk_changes() { return changes; }
void blk_count_change() { ++changes; }

void blk_forget(blk_desc *desc) {
  blkcache_invalidate(desc->uclass_id, desc->devnum);
  desc->table = {};
}

blk_desc *blk_area(blk_desc *desc, int hwpart) {
  const auto *ops = driver_ops<blk_ops>(desc->bdev);
  blk_desc *main_area = uclass_plat<blk_desc>(desc->bdev);
  // Without hardware partitions to select, the requested number is ignored.
  if (!ops || !ops->select_hwpart) return main_area;
  return ops->select_hwpart(desc->bdev, hwpart) ? nullptr : main_area + hwpart;
}

blk_desc *blk_select_area(blk_desc *desc, int hwpart) {
  blk_desc *area = blk_area(desc, hwpart);
  // Takes the number from the descriptor, not from the argument, because blk_area may have
  // returned the main area whatever was asked for.
  if (area) uclass_plat<blk_desc>(desc->bdev)->selected_hwpart = area->hwpart;
  return area;
}

int blk_create_device(udevice *parent, const char *drv_name, const char *name, uclass_id id, int devnum, ulong blksz,
                      lbaint_t lba, udevice **devp) {
  // The number is settled before the device is bound, so an error here leaves no half-made device
  // behind.
  if (devnum == -1) devnum = blk_next_free_devnum(id);
  else if (int err = free_devnum(id, devnum)) return err;
  if (devnum < 0) return devnum;

  udevice *dev;
  if (int err = device_bind_driver(parent, drv_name, name, &dev)) return err;
  auto *desc = uclass_plat<blk_desc>(dev);
  desc->uclass_id = id;
  desc->blksz = blksz;
  // bit_width(512) is 10, so blocks of 512 bytes give 9. This is exact only for powers of two.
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
  // Names are cut to 29 characters and the terminator.
  snprintf(text, sizeof text, "%s.%s", parent->name, name);
  HeapPtr<char> owned{strdup(text)};
  if (!owned) return -ENOMEM;
  udevice *dev;
  if (int err = blk_create_device(parent, drv_name, owned.get(), id, devnum, blksz, lba, &dev)) return err;
  // From here on the name belongs to the device; on the error path above, `owned` still frees it.
  owned.release();
  device_set_name_alloced(dev);
  *devp = dev;
  return 0;
}

// After an error the device has been unbound, so the caller must not use `dev` any more.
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
    .per_device_plat_auto = kHardwarePartitions * sizeof(blk_desc),
};

}  // namespace tarn
