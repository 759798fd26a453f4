// The partition layer: detects which kind of table a disk has, and finds its partitions by number and name.
#include "drivers/block/partitions/part.h"

#include <cstring>

#include "common/text/format.h"
#include "drivers/block/block_buffer.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr struct {
  uclass_id id;
  const char *label;   // in the heading of a printed table
  const char *prefix;  // for generic partition names
} kInterfaces[] = {
    {UCLASS_IDE, "IDE", "hd"},       {UCLASS_AHCI, "SATA", "hd"},        {UCLASS_SCSI, "SCSI", "sd"},
    {UCLASS_USB, "USB", "usbd"},     {UCLASS_MMC, "MMC", "mmcsd"},       {UCLASS_HOST, "HOST", "xx"},
    {UCLASS_NVME, "NVMe", "xx"},     {UCLASS_PVBLOCK, "PV BLOCK", "xx"}, {UCLASS_VIRTIO, "VirtIO", "xx"},
    {UCLASS_EFI_MEDIA, "EFI", "xx"}, {UCLASS_INVALID, "UNKNOWN", "xx"},
};

const auto &interface_texts(uclass_id id) {
  const auto *row = kInterfaces;
  while (row->id != id && row->id != UCLASS_INVALID) ++row;
  return *row;
}

auto find_table(blk_desc *desc) {
  if (desc->part_type != PART_TYPE_UNKNOWN) return partition_table::kPresent;
  // Read the first block before trying the drivers: their tests give the same result for a read error as for another
  // kind of table.
  HeapPtr<u8> first = allocate_blocks(desc, 1);
  if (!first || blk_dread(desc, 0, 1, first.get()) != 1) {
    if (desc->lba) printf("** Can't read %s %d **\n", blk_get_uclass_name(desc->uclass_id), desc->devnum);
    return partition_table::kUnreadable;
  }
  for (const part_driver &driver : part_driver_entries()) {
    if (driver.test(desc)) continue;
    desc->part_type = driver.part_type;
    return partition_table::kPresent;
  }
  return partition_table::kNone;
}

bool is_unreadable(const blk_desc *desc) { return desc->table.state == partition_table::kUnreadable; }

}  // namespace

const part_driver *part_driver_get_type(int part_type) {
  for (const part_driver &driver : part_driver_entries())
    if (driver.part_type == part_type) return &driver;
  return nullptr;
}

const part_driver *part_driver_lookup_type(blk_desc *desc) {
  // Only look once: callers ask for each possible partition in turn, and a failing disk takes seconds for every read.
  if (desc->table.state == partition_table::kUnknown) desc->table.state = find_table(desc);
  return part_driver_get_type(desc->part_type);
}

void part_init(blk_desc *desc) {
  blk_forget(desc);
  desc->part_type = PART_TYPE_UNKNOWN;
  part_driver_lookup_type(desc);
}

int part_get_type_by_name(const char *name) {
  for (const part_driver &driver : part_driver_entries())
    if (!strcasecmp(driver.name, name)) return driver.part_type;
  return PART_TYPE_UNKNOWN;
}

int part_get_info_by_type(blk_desc *desc, int part, int part_type, disk_partition *info) {
  info->uuid[0] = info->type_guid[0] = '\0';
  const part_driver *driver =
      part_type == PART_TYPE_UNKNOWN ? part_driver_lookup_type(desc) : part_driver_get_type(part_type);
  if (!driver) return is_unreadable(desc) ? -EIO : -EPROTONOSUPPORT;
  if (!driver->get_info) return -ENOSYS;
  int error = driver->get_info(desc, part, info);
  return !error || error == -EIO ? error : -ENOENT;
}

int part_get_info(blk_desc *desc, int part, disk_partition *info) {
  return part_get_info_by_type(desc, part, PART_TYPE_UNKNOWN, info);
}

int part_get_info_whole_disk(blk_desc *desc, disk_partition *info) {
  *info = {.size = desc->lba, .blksz = desc->blksz, .name = "Whole Disk"};
  strlcpy(info->type, BOOT_PART_TYPE, sizeof info->type);
  return 0;
}

int part_get_info_by_name(blk_desc *desc, const char *name, disk_partition *info) {
  const part_driver *driver = part_driver_lookup_type(desc);
  if (!driver) return is_unreadable(desc) ? -EIO : -1;
  if (!driver->get_info) return -ENOSYS;
  for (int part = 1; part <= driver->max_entries; ++part) {
    int error = driver->get_info(desc, part, info);
    if (error == -EIO) return error;
    if (!error && !strcmp(name, info->name)) return part;
  }
  return -ENOENT;
}

int part_get_bootable(blk_desc *desc) {
  int found = 0;
  // If the table can't be read, the remaining partitions count as not bootable.
  (void)for_each_partition(desc, [&](int part, const disk_partition &info) {
    if (info.bootable) found = part;
    return !found;
  });
  return found;
}

void part_print(blk_desc *desc) {
  const part_driver *driver = part_driver_lookup_type(desc);
  if (!driver) {
    if (is_unreadable(desc)) return;  // already reported by the lookup
    printf("## Unknown partition table type %x\n", desc->part_type);
    return;
  }
  printf("\nPartition Map for %s device %d  --   Partition Type: %s\n\n", interface_texts(desc->uclass_id).label,
         desc->devnum, driver->name);
  if (driver->print) driver->print(desc);
}

void part_set_generic_name(const blk_desc *desc, int part_num, char *name) {
  snprintf(name, PART_NAME_LEN, "%s%c%d", interface_texts(desc->uclass_id).prefix, 'a' + desc->devnum, part_num);
}

}  // namespace tarn
