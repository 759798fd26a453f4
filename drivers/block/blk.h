// Block devices: a descriptor for each disk, card or hardware partition, the functions that transfer blocks, and the
// cache for small reads.
#pragma once

#include "drivers/core/uclass.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

// Values of blk_desc::type.
constexpr u8 DEV_TYPE_HARDDISK = 0x00;
constexpr u8 DEV_TYPE_TAPE = 0x01;
constexpr u8 DEV_TYPE_CDROM = 0x05;
constexpr u8 DEV_TYPE_OPDISK = 0x07;
constexpr u8 DEV_TYPE_UNKNOWN = 0xff;  // no usable medium

// Values of blk_desc::part_type.
constexpr u8 PART_TYPE_UNKNOWN = 0;
constexpr u8 PART_TYPE_DOS = 2;
constexpr u8 PART_TYPE_ISO = 3;
constexpr u8 PART_TYPE_EFI = 5;

enum sig_type : int { SIG_TYPE_NONE, SIG_TYPE_MBR, SIG_TYPE_GUID };

// What is known about a disk's partition table. Each write to the disk resets this record, but not blk_desc::part_type.
struct partition_table {
  enum : u8 { kUnknown, kNone, kUnreadable, kPresent } state;
  int gpt_entries;  // the number up to the last used entry; negative: an error; 0: not read yet
  lbaint_t gpt_start;
};

// The platform data of a device of class UCLASS_BLK. An eMMC has such a record for each of its hardware partitions, and
// transfers through a record go to its hardware partition.
struct blk_desc {
  tarn::uclass_id uclass_id;  // the interface: class of the controller family, such as UCLASS_MMC
  int devnum;                 // within the interface
  u8 part_type;
  partition_table table;
  bool partitions_missing;  // some partitions may have no device, because the table couldn't be read
  u8 target, lun;           // SCSI
  u8 hwpart;                // the hardware partition that this record stands for; 0 is the main area
  u8 selected_hwpart;       // the one last selected with blk_select_area(); only in the main area's record
  u8 type;
  u8 removable;
  bool lba48;
  u8 atapi;
  lbaint_t lba;  // number of blocks
  ulong blksz;
  int log2blksz;
  char vendor[40 + 1];
  char product[20 + 1];
  char revision[8 + 1];
  tarn::sig_type sig_type;  // which member of the union below is valid
  union {
    u32 mbr_sig;
    u8 guid_sig[16];
  };
  udevice *bdev;
};

// The functions of a block driver; any may be null. Transfers return the number of blocks done or a negative error.
struct blk_ops {
  ulong (*read)(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer);
  ulong (*write)(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer);
  ulong (*erase)(udevice *dev, lbaint_t start, lbaint_t blkcnt);
  int (*select_hwpart)(udevice *dev, int hwpart);
  // For exchangeable media. Returns 1 if there is another medium than before, after updating the size in the
  // descriptor. Until the next call, transfers either go to the medium that this call found, or fail.
  int (*check_medium)(udevice *dev);
};

// Transfers. Any result other than `blkcnt` is a failure: a smaller number or a negative error.
[[nodiscard]] ulong blk_read(udevice *dev, lbaint_t start, lbaint_t blkcnt, void *buffer);
[[nodiscard]] ulong blk_write(udevice *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer);
[[nodiscard]] ulong blk_erase(udevice *dev, lbaint_t start, lbaint_t blkcnt);
[[nodiscard]] ulong blk_dread(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, void *buffer);
[[nodiscard]] ulong blk_dwrite(blk_desc *desc, lbaint_t start, lbaint_t blkcnt, const void *buffer);
[[nodiscard]] ulong blk_derase(blk_desc *desc, lbaint_t start, lbaint_t blkcnt);
[[nodiscard]] ulong blk_read_devnum(uclass_id id, int devnum, lbaint_t start, lbaint_t blkcnt, void *buffer);
[[nodiscard]] ulong blk_write_devnum(uclass_id id, int devnum, lbaint_t start, lbaint_t blkcnt, const void *buffer);

// Returns the record of a hardware partition of the same device, or null if there is none. Devices other than cards
// have only one record, which is returned for any `hwpart`.
constexpr int kHardwarePartitions = 8;
[[nodiscard]] blk_desc *blk_area(blk_desc *desc, int hwpart);
// The same for a hardware partition that the user selects. It is remembered, as the default for DFU's raw blocks and
// for "mmc info".
[[nodiscard]] blk_desc *blk_select_area(blk_desc *desc, int hwpart);

// Lookup by interface, given as a class or by name ("mmc", "usb"). The `find` functions don't probe the device. The
// others that return a device or its record do, and also check whether the medium was exchanged, because a lookup
// starts a new operation.
const char *blk_get_uclass_name(uclass_id id);
blk_desc *blk_get_devnum_by_uclass_idname(const char *uclass_idname, int devnum);
blk_desc *blk_get_devnum_by_uclass_id(uclass_id id, int devnum);
blk_desc *blk_get_dev(const char *ifname, int devnum);  // selects the main area
[[nodiscard]] int blk_find_device(uclass_id id, int devnum, udevice **devp);
[[nodiscard]] int blk_get_device(uclass_id id, int devnum, udevice **devp);
[[nodiscard]] int blk_probe(udevice *dev);  // for a device that was already found
[[nodiscard]] int blk_find_from_parent(udevice *parent, udevice **devp);
[[nodiscard]] int blk_get_from_parent(udevice *parent, udevice **devp);
// Devices that fail to probe are skipped. After the last device, `*devp` is null and the result is the last failure or
// -ENODEV.
int blk_first_device(uclass_id id, udevice **devp);
int blk_next_device(udevice **devp);
int blk_find_max_devnum(uclass_id id);
int blk_next_free_devnum(uclass_id id);

// For the driver of the interface: creates a block device. `devnum` -1 means the next free number; a device that
// already has the given number gets another one. The second form prefixes the name with the parent's.
[[nodiscard]] int blk_create_device(udevice *parent, const char *drv_name, const char *name, uclass_id id, int devnum,
                                    ulong blksz, lbaint_t lba, udevice **devp);
[[nodiscard]] int blk_create_devicef(udevice *parent, const char *drv_name, const char *name, uclass_id id, int devnum,
                                     ulong blksz, lbaint_t lba, udevice **devp);
[[nodiscard]] int blk_probe_or_unbind(udevice *dev);

void dev_print(const blk_desc *desc);
void blk_list_devices(uclass_id id);
[[nodiscard]] int blk_print_device_num(uclass_id id, int devnum);
[[nodiscard]] int blk_show_device(uclass_id id, int devnum);
[[nodiscard]] int blk_list_part(uclass_id id);
[[nodiscard]] int blk_print_part_devnum(uclass_id id, int devnum);

// Discards the disk's cached blocks and what is known about its partition table. Writing does this by itself.
void blk_forget(blk_desc *desc);

// Increases whenever a disk may have other contents than before: when it is written or probed, or its medium is
// exchanged. Looking up a disk discards cached blocks, but doesn't count.
u32 blk_changes();
void blk_count_change();

// The cache of small reads. Its keys are the disk's interface and number and absolute block numbers.
struct block_cache_stats {
  u32 hits, misses;
  u32 entries;
  u32 max_blocks_per_entry, max_entries;
};
[[nodiscard]] int blkcache_read(int iftype, int devnum, lbaint_t start, lbaint_t blkcnt, ulong blksz,
                                void *buffer);  // 1: a hit
void blkcache_fill(int iftype, int devnum, lbaint_t start, lbaint_t blkcnt, ulong blksz, const void *buffer);
void blkcache_invalidate(int iftype, int devnum);  // iftype -1: everything
// Never 0. Increases with every invalidation: data derived from blocks read before may then be out of date.
u32 blkcache_generation();
void blkcache_configure(u32 blocks, u32 entries);
void blkcache_stats(block_cache_stats *stats);  // hits and misses start again at 0

}  // namespace tarn
