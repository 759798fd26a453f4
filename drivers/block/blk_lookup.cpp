// Finding block devices: by interface and number, by parent, or one after the other.
#include "blk_lookup.h"

#include <algorithm>
#include <cstring>

#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr struct {
  uclass_id id;
  const char *name;
} uclass_idname_str[] = {
    {UCLASS_IDE, "ide"},       {UCLASS_SCSI, "scsi"},
    {UCLASS_USB, "usb"},       {UCLASS_MMC, "mmc"},
    {UCLASS_AHCI, "sata"},     {UCLASS_HOST, "host"},
    {UCLASS_NVME, "nvme"},     {UCLASS_NVMXIP, "nvmxip"},
    {UCLASS_EFI_MEDIA, "efi"}, {UCLASS_EFI_LOADER, "efiloader"},
    {UCLASS_VIRTIO, "virtio"}, {UCLASS_PVBLOCK, "pvblock"},
    {UCLASS_BLKMAP, "blkmap"},
};

uclass_id uclass_name_to_iftype(const char *name) {
  for (const auto &row : uclass_idname_str)
    if (!strcmp(row.name, name)) return row.id;
  return UCLASS_INVALID;
}

// Finds the first block device after `previous` (null: the first of all) that satisfies the condition. Doesn't probe
// it.
template <class Condition>
int find_behind(const udevice *previous, udevice **devp, Condition condition) {
  uclass *uc;
  *devp = nullptr;
  if (int err = uclass_get(UCLASS_BLK, &uc)) return err;
  for (udevice &dev : devices(uc)) {
    if (previous) {
      if (&dev == previous) previous = nullptr;
    } else if (condition(uclass_plat<blk_desc>(&dev))) {
      *devp = &dev;
      return 0;
    }
  }
  return -ENODEV;
}

int probe_behind(const udevice *previous, uclass_id id, udevice **devp) {
  int failure = -ENODEV;
  udevice *dev;
  while (!find_behind(previous, &dev, [=](const blk_desc *desc) { return desc->uclass_id == id; })) {
    int err = blk_probe(dev);
    if (!err) {
      *devp = dev;
      return 0;
    }
    failure = err;
    previous = dev;
  }
  *devp = nullptr;
  return failure;
}

}  // namespace

int blk_probe(udevice *dev) {
  if (int err = device_probe(dev)) return err;
  const auto *ops = driver_ops<blk_ops>(dev);
  int changed = ops && ops->check_medium ? ops->check_medium(dev) : 0;
  auto *desc = uclass_plat<blk_desc>(dev);
  if (changed > 0) part_changed(desc);
  else if (desc->table.state == partition_table::kUnreadable || desc->partitions_missing) part_try_again(desc);
  return std::min(changed, 0);
}

const char *blk_get_uclass_name(uclass_id id) {
  for (const auto &row : uclass_idname_str)
    if (row.id == id) return row.name;
  return "(none)";
}

blk_desc *blk_get_devnum_by_uclass_idname(const char *uclass_idname, int devnum) {
  uclass_id id = uclass_name_to_iftype(uclass_idname);
  if (id == UCLASS_INVALID) return nullptr;
  // The parent of a USB disk's block device is a mass-storage device.
  uclass_id parent_id = id == UCLASS_USB ? UCLASS_MASS_STORAGE : id;
  udevice *dev;
  int err = find_behind(nullptr, &dev, [=](const blk_desc *desc) {
    return desc->devnum == devnum && device_get_uclass_id(dev_get_parent(desc->bdev)) == parent_id;
  });
  return err || blk_probe(dev) ? nullptr : uclass_plat<blk_desc>(dev);
}

blk_desc *blk_get_dev(const char *ifname, int devnum) {
  blk_desc *desc = blk_get_devnum_by_uclass_idname(ifname, devnum);
  return desc ? blk_name_area(desc, 0) : nullptr;
}

int blk_find_device(uclass_id id, int devnum, udevice **devp) {
  return find_behind(nullptr, devp,
                     [=](const blk_desc *desc) { return desc->uclass_id == id && desc->devnum == devnum; });
}

int blk_get_device(uclass_id id, int devnum, udevice **devp) {
  if (int err = blk_find_device(id, devnum, devp)) return err;
  return blk_probe(*devp);
}

blk_desc *blk_get_devnum_by_uclass_id(uclass_id id, int devnum) {
  udevice *dev;
  return blk_get_device(id, devnum, &dev) ? nullptr : uclass_plat<blk_desc>(dev);
}

int blk_first_device(uclass_id id, udevice **devp) { return probe_behind(nullptr, id, devp); }

int blk_next_device(udevice **devp) { return probe_behind(*devp, uclass_plat<blk_desc>(*devp)->uclass_id, devp); }

int blk_find_from_parent(udevice *parent, udevice **devp) {
  return device_find_first_child_by_uclass(parent, UCLASS_BLK, devp);
}

int blk_get_from_parent(udevice *parent, udevice **devp) {
  if (int err = blk_find_from_parent(parent, devp)) return err;
  return blk_probe(*devp);
}

int blk_find_max_devnum(uclass_id id) {
  uclass *uc;
  if (int err = uclass_get(UCLASS_BLK, &uc)) return err;
  int highest = -ENODEV;
  for (const udevice &dev : devices(uc)) {
    const auto *desc = uclass_plat<blk_desc>(&dev);
    if (desc->uclass_id == id) highest = std::max(highest, desc->devnum);
  }
  return highest;
}

int blk_next_free_devnum(uclass_id id) {
  int highest = blk_find_max_devnum(id);
  return highest == -ENODEV ? 0 : highest < 0 ? highest : highest + 1;
}

int blk_get_desc(uclass_id id, int devnum, blk_desc **desc) {
  udevice *dev;
  int err = blk_get_device(id, devnum, &dev);
  if (!err) *desc = uclass_plat<blk_desc>(dev);
  else if (!dev) return blk_find_max_devnum(id) > devnum ? -ENOENT : err;
  return err;
}

ulong blk_read_devnum(uclass_id id, int devnum, lbaint_t start, lbaint_t blkcnt, void *buffer) {
  blk_desc *desc;
  if (int err = blk_get_desc(id, devnum, &desc)) return err;
  return blk_dread(desc, start, blkcnt, buffer);
}

ulong blk_write_devnum(uclass_id id, int devnum, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  blk_desc *desc;
  if (int err = blk_get_desc(id, devnum, &desc)) return err;
  return blk_dwrite(desc, start, blkcnt, buffer);
}

}  // namespace tarn
