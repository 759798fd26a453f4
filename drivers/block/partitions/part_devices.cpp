// Creates a device for each partition, as a child of its disk, for code that only works with devices.
#include <algorithm>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "drivers/block/partitions/part_dos.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kDeviceNameSize = 32;

// Runs a transfer function of the disk on the part of the range that is within the partition.
template <class... Buffer>
ulong transfer(udevice *dev, ulong (*disk_transfer)(blk_desc *, lbaint_t, lbaint_t, Buffer...), lbaint_t start,
               lbaint_t blkcnt, Buffer... buffer) {
  blk_desc *disk = dev_get_blk(dev);
  if (!disk) return -ENOSYS;
  const disk_partition &partition = plat<disk_part>(dev)->gpt_part_info;
  if (start >= partition.size) return 0;
  return disk_transfer(disk, partition.start + start, std::min(blkcnt, partition.size - start), buffer...);
}

int create_device(udevice *disk, int part, const disk_partition &info) {
  char text[kDeviceNameSize];
  snprintf(text, sizeof text, "%s:%d", disk->name, part);
  HeapPtr<char> name{strdup(text)};
  if (!name) return -ENOMEM;
  udevice *dev;
  if (int err = device_bind_driver(disk, "blk_partition", name.get(), &dev)) return err;
  name.release();
  device_set_name_alloced(dev);
  *plat<disk_part>(dev) = {part, info};
  (void)blk_probe_or_unbind(dev);  // the other partitions are usable without it
  return 0;
}

disk_partition *partition_of(const udevice &dev) {
  return device_get_uclass_id(&dev) == UCLASS_PARTITION ? &plat<disk_part>(&dev)->gpt_part_info : nullptr;
}

// Whether the disk has a device for this partition; `part` 0 means any.
bool has_device(const udevice *disk, int part = 0) {
  for (const udevice &child : children(disk))
    if (partition_of(child) && (!part || plat<disk_part>(&child)->partnum == part)) return true;
  return false;
}

// Makes transfers fail for partition devices that remain because one is in use: their blocks may hold something else
// now.
void cut_off_partitions(udevice *disk) {
  for (const udevice &child : children(disk))
    if (disk_partition *info = partition_of(child)) info->size = 0;
}

// Whether the range is inside a partition, so that it can't contain a partition table. Extended partitions don't count,
// as they contain the tables of logical ones. Nor do partitions that start at block 0, as in images for both USB sticks
// and CDs: they contain the disk's own table.
bool is_in_partition(const udevice *disk, lbaint_t start, lbaint_t count) {
  for (const udevice &child : children(disk)) {
    const disk_partition *info = partition_of(child);
    if (info && info->start && !is_extended_partition(info->sys_ind) && start >= info->start &&
        start + count <= info->start + info->size)
      return true;
  }
  return false;
}

}  // namespace

int part_create_block_devices(udevice *blk_dev) {
  if (device_get_uclass_id(blk_dev) != UCLASS_BLK) return 0;
  auto *desc = uclass_plat<blk_desc>(blk_dev);
  int err = 0;
  int unreadable = for_each_partition(desc, [&](int part, const disk_partition &info) {
    if (!has_device(blk_dev, part)) err = create_device(blk_dev, part, info);
    return !err;
  });
  desc->partitions_missing = unreadable && desc->lba;
  return err ? err : unreadable;
}

void part_try_again(blk_desc *desc) {
  blk_forget(desc);
  if (!desc->partitions_missing) return;
  if (has_device(desc->bdev)) (void)part_create_block_devices(desc->bdev);  // keeps existing ones, which may be in use
  else if (!for_each_partition(desc, [](int, const disk_partition &) { return false; })) part_changed(desc);
}

int part_remove_block_devices(udevice *blk_dev) {
  for (udevice &child : children(blk_dev)) {
    if (device_get_uclass_id(&child) != UCLASS_PARTITION) continue;
    if (int err = device_remove(&child, DM_REMOVE_NORMAL)) return err;
    if (int err = device_unbind(&child)) return err;
  }
  return 0;
}

// Removes and probes the disk and its partitions again. Pointers to the device and its descriptor stay valid.
static void rescan(blk_desc *desc) {
  desc->sig_type = SIG_TYPE_NONE;
  part_init(desc);
  if (!device_active(desc->bdev)) return;
  if (part_remove_block_devices(desc->bdev)) return cut_off_partitions(desc->bdev);
  // Probe the disk again, so that all listeners to device events see its new contents. If one of them rejects the
  // removal because the disk is in use, just create the partitions.
  if (!device_remove(desc->bdev, DM_REMOVE_NORMAL)) (void)device_probe(desc->bdev);
  else (void)part_create_block_devices(desc->bdev);
}

void part_changed(blk_desc *desc, lbaint_t start, lbaint_t count) {
  blk_count_change();
  if (!count) return;
  if (desc->hwpart) return part_init(desc);  // only the partitions of the main area have devices
  constexpr lbaint_t kTable = 34;            // size of the longest table, at the start; its copy is at the end
  bool may_be_table = start < kTable || start + count + kTable > desc->lba || desc->part_type == PART_TYPE_DOS;
  if (may_be_table && !is_in_partition(desc->bdev, start, count)) return rescan(desc);
  // There may be a new file system in partitions that start here. Leave the rest of the disk alone: the code that is
  // writing this, such as an update, may itself be using it.
  for (udevice &child : children(desc->bdev)) {
    const disk_partition *info = partition_of(child);
    bool begins_here = info && info->start >= start && info->start - start < count;
    if (begins_here && device_active(&child) && !device_remove(&child, DM_REMOVE_NORMAL)) (void)device_probe(&child);
  }
}

ulong part_blk_read(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  return transfer(dev, blk_dread, start, blkcnt, buffer);
}

ulong part_blk_write(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  return transfer(dev, blk_dwrite, start, blkcnt, buffer);
}

ulong part_blk_erase(udevice *dev, lbaint_t start, lbaint_t blkcnt) { return transfer(dev, blk_derase, start, blkcnt); }

blk_desc *dev_get_blk(udevice *dev) {
  if (device_get_uclass_id(dev) != UCLASS_PARTITION) return nullptr;
  return uclass_plat<blk_desc>(dev_get_parent(dev));
}

constexpr blk_ops blk_part_ops = {.read = part_blk_read, .write = part_blk_write, .erase = part_blk_erase};

DRIVER(blk_partition) = {
    .name = "blk_partition",
    .id = UCLASS_PARTITION,
    .plat_auto = sizeof(disk_part),
    .ops = &blk_part_ops,
};

UCLASS_DRIVER(partition) = {.name = "partition", .id = UCLASS_PARTITION};

}  // namespace tarn
