// Prints information about block devices.
#include "blk_lookup.h"
#include "common/text/format.h"
#include "drivers/block/partitions/part.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

bool print_names(const blk_desc *desc) {
  switch (desc->uclass_id) {
    case UCLASS_SCSI:
      printf("(%d:%d) Vendor: %s Prod.: %s Rev: %s\n", desc->target, desc->lun, desc->vendor, desc->product,
             desc->revision);
      return true;
    case UCLASS_IDE:
    case UCLASS_AHCI: printf("Model: %s Firm: %s Ser#: %s\n", desc->vendor, desc->revision, desc->product); return true;
    case UCLASS_MMC:
    case UCLASS_USB:
    case UCLASS_NVME:
    case UCLASS_PVBLOCK:
    case UCLASS_HOST:
    case UCLASS_BLKMAP:
      printf("Vendor: %s Rev: %s Prod: %s\n", desc->vendor, desc->revision, desc->product);
      return true;
    case UCLASS_VIRTIO: printf("%s VirtIO Block Device\n", desc->vendor); return true;
    case UCLASS_EFI_MEDIA: printf("EFI media Block Device %d\n", desc->devnum); return true;
    case UCLASS_INVALID: printf("device type unknown\n"); return false;
    default: printf("Unhandled device type: %i\n", desc->uclass_id); return false;
  }
}

void print_type(const blk_desc *desc) {
  printf("            Type: %s", desc->removable ? "Removable " : "");
  int type = desc->type & 0x1f;
  switch (type) {
    case DEV_TYPE_HARDDISK: printf("Hard Disk"); break;
    case DEV_TYPE_TAPE: printf("Tape"); break;
    case DEV_TYPE_CDROM: printf("CD ROM"); break;
    case DEV_TYPE_OPDISK: printf("Optical Device"); break;
    default: printf("# %02X #", type);
  }
  printf("\n");
}

void print_capacity(const blk_desc *desc) {
  if (!desc->lba || !desc->blksz) {
    printf("            Capacity: not available\n");
    return;
  }
  constexpr u64 kSectorsPerMiB = 2048;
  u64 sectors = desc->lba * (desc->blksz / 512);
  ulong tenths_of_mib = sectors / kSectorsPerMiB * 10 + sectors % kSectorsPerMiB * 10 / kSectorsPerMiB;
  ulong tenths_of_gib = tenths_of_mib / 1024;
  printf("            Capacity: %lu.%lu MB = %lu.%lu GB (%llu x %lu)\n", tenths_of_mib / 10, tenths_of_mib % 10,
         tenths_of_gib / 10, tenths_of_gib % 10, desc->lba, desc->blksz);
}

// Calls `visit` for each device of the interface that can be probed, in the order of their numbers.
template <class Visit>
void for_each_number(uclass_id id, Visit visit) {
  for (int devnum = 0; devnum <= blk_find_max_devnum(id); ++devnum) {
    blk_desc *desc;
    if (!blk_get_desc(id, devnum, &desc)) visit(desc);
  }
}

}  // namespace

void dev_print(const blk_desc *desc) {
  if (desc->type == DEV_TYPE_UNKNOWN) {
    printf("not available\n");
    return;
  }
  if (!print_names(desc)) return;
  print_type(desc);
  print_capacity(desc);
}

void blk_list_devices(uclass_id id) {
  for_each_number(id, [](const blk_desc *desc) {
    if (desc->type == DEV_TYPE_UNKNOWN) return;
    printf("Device %d: ", desc->devnum);
    dev_print(desc);
  });
}

int blk_print_device_num(uclass_id id, int devnum) {
  blk_desc *desc;
  if (int err = blk_get_desc(id, devnum, &desc)) return err;
  printf("\nIDE device %d: ", devnum);
  dev_print(desc);
  return 0;
}

int blk_show_device(uclass_id id, int devnum) {
  printf("\nDevice %d: ", devnum);
  blk_desc *desc;
  int err = blk_get_desc(id, devnum, &desc);
  if (err == -ENODEV || err == -ENOENT) {
    printf("unknown device\n");
    return -ENODEV;
  }
  if (err) return err;
  dev_print(desc);
  return desc->type == DEV_TYPE_UNKNOWN ? -ENOENT : 0;
}

int blk_list_part(uclass_id id) {
  int result = -ENODEV;
  for_each_number(id, [&](blk_desc *desc) {
    if (desc->part_type == PART_TYPE_UNKNOWN) return;
    result = 0;
    if (desc->devnum) printf("\n");
    part_print(desc);
  });
  return result;
}

int blk_print_part_devnum(uclass_id id, int devnum) {
  blk_desc *desc;
  if (int err = blk_get_desc(id, devnum, &desc)) return err;
  if (desc->type == DEV_TYPE_UNKNOWN) return -ENOENT;
  part_print(desc);
  return 0;
}

}  // namespace tarn
