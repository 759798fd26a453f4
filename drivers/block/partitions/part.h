// Partitions of block devices: which kind of table a disk has, its partitions, and the strings that name them, such as
// "mmc 0:1", "0.1:2", "0:auto" and "0#rootfs".
#pragma once

#include "drivers/block/blk.h"
#include "lib/containers/linker_list.h"
#include "lib/error_codes.h"

namespace tarn {

constexpr int MAX_SEARCH_PARTITIONS = 128;
constexpr int PART_NAME_LEN = 32, PART_TYPE_LEN = 32;
inline constexpr char BOOT_PART_TYPE[] = "Q-Tarn";  // disk_partition::type of every partition

// Flags of disk_partition::bootable.
constexpr int PART_BOOTABLE = 0x1;  // marked as active (DOS) or as legacy-bootable (GPT)
constexpr int PART_EFI_SYSTEM_PARTITION = 0x2;

struct disk_partition {
  lbaint_t start, size;  // in blocks
  ulong blksz;
  char name[PART_NAME_LEN];
  char type[PART_TYPE_LEN];
  int bootable;
  char uuid[36 + 1];
  char type_guid[36 + 1];
  u8 sys_ind;  // type byte of a DOS partition
};

// One kind of partition table. Disks are tested for each kind, in the order of the names given to PART_DRIVER.
struct part_driver {
  const char *name;
  int part_type;
  int max_entries;
  int (*get_info)(blk_desc *desc, int part, disk_partition *info);
  void (*print)(blk_desc *desc);
  int (*test)(blk_desc *desc);
};
LINKER_LIST(part_driver, part_driver)
#define PART_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::part_driver, part_driver, entry)

// Detects again which kind of table the disk has, and drops its cached blocks.
void part_init(blk_desc *desc);
const part_driver *part_driver_get_type(int part_type);
const part_driver *part_driver_lookup_type(blk_desc *desc);
int part_get_type_by_name(const char *name);

// Partition numbers start at 1. Returns -EIO if the table can't be read: the partition may exist all the same.
[[nodiscard]] int part_get_info_by_type(blk_desc *desc, int part, int part_type, disk_partition *info);
[[nodiscard]] int part_get_info(blk_desc *desc, int part, disk_partition *info);
[[nodiscard]] int part_get_info_whole_disk(blk_desc *desc, disk_partition *info);
[[nodiscard]] int part_get_info_by_name(blk_desc *desc, const char *name, disk_partition *info);
int part_get_bootable(blk_desc *desc);
// Calls visit(number, info) for the partitions in turn, until it returns false. Returns -EIO if the table can't be
// read: there may be more partitions.
template <class Visit>
[[nodiscard]] int for_each_partition(blk_desc *desc, Visit visit) {
  constexpr int kLastThatMayBeMissing = 4;  // DOS tables have gaps only among the four primary partitions
  disk_partition info;
  for (int part = 1; part <= MAX_SEARCH_PARTITIONS; ++part) {
    int error = part_get_info(desc, part, &info);
    if (!error && !visit(part, info)) return 0;
    if (error == -EIO) return error;
    if (error == -EPROTONOSUPPORT) return 0;
    if (error && desc->part_type == PART_TYPE_DOS && part > kLastThatMayBeMissing) return 0;
  }
  return 0;
}
void part_print(blk_desc *desc);
void part_set_generic_name(const blk_desc *desc, int part_num, char *name);

// Lookup by a string. These return the device number or the partition number (0: the whole device), or a negative error
// after printing a message. Only for a missing device, blk_get_device_by_str() prints nothing and returns -ENODEV.
[[nodiscard]] int blk_get_device_by_str(const char *ifname, const char *dev_hwpart_str, blk_desc **desc);
[[nodiscard]] int blk_get_device_part_str(const char *ifname, const char *dev_part_str, blk_desc **desc,
                                          disk_partition *info, int allow_whole_dev);
[[nodiscard]] int part_get_info_by_dev_and_name_or_num(const char *ifname, const char *dev_part_str, blk_desc **desc,
                                                       disk_partition *info, int allow_whole_dev);

// Every partition is also a device below its disk, of class UCLASS_PARTITION, with this platform data.
struct disk_part {
  int partnum;
  disk_partition gpt_part_info;
};
// Creates and removes these devices, which exist as long as the disk is active.
[[nodiscard]] int part_create_block_devices(udevice *blk_dev);
[[nodiscard]] int part_remove_block_devices(udevice *blk_dev);
// To be called when the given blocks of the disk have new contents: there may be another table, or another file system
// at the start of a partition. The default range is the whole disk, for an exchanged medium. Code that keeps its own
// list of devices, such as UEFI, is informed.
void part_changed(blk_desc *desc, lbaint_t start = 0, lbaint_t count = ~lbaint_t{0});
// Called by blk_probe() if the table couldn't be read before: tries again.
void part_try_again(blk_desc *desc);
blk_desc *dev_get_blk(udevice *dev);
[[nodiscard]] ulong part_blk_read(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer);
[[nodiscard]] ulong part_blk_write(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer);
[[nodiscard]] ulong part_blk_erase(udevice *dev, lbaint_t start, lbaint_t blkcnt);

}  // namespace tarn
