// The media that a FlashLayout names: finds them, and checks that its partitions fit onto them.
#include <algorithm>

#include "arch/global_data.h"
#include "common/text/format.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/mmc/ext_csd.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/mtd.h"
#include "drivers/mtd/mtd_partitions.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Gives each partition of a parsed layout its device, size and number. sort_into_devices first
// assigns all entries to devices; then each device is opened, which sets its usable range and
// erase size, and place_parts fits its partitions into that range. The passes can't be merged:
// whether a device gets a full update is known only after its last entry, and check_present
// depends on it. The first error ends everything.
constexpr u32 kGptBlocks = 34;  // at least this many are reserved before the first partition, one more after the last

// --- Assigning partitions to devices ---

int check_id(const vexaprog_data *data, const vexaprog_part_t &part) {
  if (part.id < int(PHASE_FIRST_USER) || part.id > int(PHASE_LAST_USER)) {
    vexaprog_error("Layout: invalid phase = 0x%x for part %s", part.id, part.name);
    return -EINVAL;
  }
  // Looks only at later entries, since earlier ones have already been compared with this one.
  // `part` must therefore be an element of the layout's array, not a copy. Entries without a
  // target may repeat a phase.
  for (const vexaprog_part_t *other = &part + 1; other < data->layout.parts.get() + data->layout.count; other++) {
    if (other->id != part.id || other->target == VEXAPROG_NONE) continue;
    vexaprog_error("Layout: duplicated phase 0x%x for part %s and %s", part.id, part.name, other->name);
    return -EINVAL;
  }
  return 0;
}

vexaprog_dev_t *device_of(vexaprog_data *data, const vexaprog_part_t &part) {
  vexaprog_dev_t *end = data->dev + data->dev_nb;
  vexaprog_dev_t *found = std::find_if(data->dev, end, [&](const vexaprog_dev_t &dev) {
    return dev.target == part.target && dev.dev_id == part.dev_id;
  });
  if (found != end) return found;
  if (data->dev_nb == kMostDevices) {
    vexaprog_error("Layout: too many device");
    return nullptr;
  }
  // `found` points just past the devices in use, so it is the free slot that the new device takes.
  // full_update holds until an entry that isn't selected turns up.
  data->dev_nb++;
  *found = {.target = part.target, .dev_id = part.dev_id, .full_update = true};
  return found;
}

int sort_into_devices(vexaprog_data *data) {
  data->dev_nb = 0;
  for (int i = 0; i < data->layout.count; i++) {
    vexaprog_part_t &part = data->layout.parts[size_t(i)];
    // 0 is a valid alternate, so "none" needs its own value.
    part.alt_id = -1;
    if (part.target == VEXAPROG_NONE) {
      // Such an entry gets no device, so place_parts passes over it.
      if (!part.selected()) continue;
      vexaprog_error("Layout: selected none phase = 0x%x for part %s", part.id, part.name);
      return -EINVAL;
    }
    if (int error = check_id(data, part)) return error;
    part.dev = device_of(data, part);
    if (!part.dev) return -EINVAL;
    // One unselected partition is enough: the device's other partitions must then already exist as
    // described.
    if (!part.selected()) part.dev->full_update = false;
  }
  return 0;
}

// --- Opening ---

int open_card(vexaprog_dev_t *dev) {
  dev->mmc = find_mmc_device(dev->dev_id);
  if (!dev->mmc || !init_mmc_device(dev->dev_id, false)) {
    vexaprog_error("mmc device %d not found", dev->dev_id);
    return -ENODEV;
  }
  blk_desc *disk = mmc_get_blk_desc(dev->mmc);
  // Area 0 is the main area of the card, not a boot partition. It is selected before the disk's
  // size is read below.
  if (!disk || !blk_select_area(disk, 0)) {
    vexaprog_error("mmc device %d not probed", dev->dev_id);
    return -ENODEV;
  }
  // Layouts ignore that some old SD cards erase blocks in groups, and that the groups of small MMCs may consist of
  // blocks of 1 KiB. Erasing a partition spares its neighbours there.
  const mmc *card = dev->mmc;
  const bool large_groups = card->ext_csd && card->ext_csd[EXT_CSD_ERASE_GROUP_DEF];
  // The shift is that of the card's block size, at least 9 for 512 bytes. With 10, for blocks of 1
  // KiB, an erase_grp_size of 1024 counts as 512 below.
  const uint block_shift = large_groups ? 9 : std::max(card->csd[3] >> 22 & 0xf, 9u);
  u64 group = is_sd(card) ? 1 : card->erase_grp_size >> (block_shift - 9);
  dev->erase_size = u32(group * disk->blksz);
  // An SD card has a group of 1, so 34 blocks are kept free in front and 35 at the end: with
  // blocks of 512 bytes, the first partition can start at 17408. With a group of 1024 blocks, 1024
  // are kept free at either end.
  u64 first = group <= kGptBlocks ? kGptBlocks : group, reserved = group <= kGptBlocks ? kGptBlocks + 1 : group;
  dev->first = first * disk->blksz;
  // A disk too small for the reserve gets an end of 0 instead of wrapping around, and
  // place_between then rejects every address.
  dev->end = disk->lba > reserved ? (disk->lba - reserved) * disk->blksz : 0;
  return 0;
}

int open_flash(vexaprog_dev_t *dev) {
  const char *kind = dev->target == VEXAPROG_NAND ? "nand" : dev->target == VEXAPROG_NOR ? "nor" : "spi-nand";
  char name[16];
  snprintf(name, sizeof name, "%s%d", kind, dev->dev_id);
  // The devices must be probed before one can be looked up by its name, such as "nand0" or
  // "spi-nand1".
  mtd_probe_devices();
  mtd_info *flash = get_mtd_device_nm(name);
  if (is_error(flash)) {
    vexaprog_error("MTD device %s not found", name);
    return -ENODEV;
  }
  put_mtd_device(flash);  // nothing removes the device while the service runs
  dev->mtd = flash;
  // `first` stays 0, so a partition may start at the very beginning of a flash.
  dev->erase_size = flash->erasesize;
  dev->end = flash->size;
  return 0;
}

int open_device(vexaprog_dev_t *dev) {
  if (dev->target == VEXAPROG_MMC) return open_card(dev);
  if (dev->target != VEXAPROG_RAM) return open_flash(dev);
  // Offsets in RAM are absolute addresses. An erase size of 1 lets every address pass the
  // alignment check.
  dev->first = gd->ram_base;
  dev->end = gd->ram_base + gd->ram_size;
  dev->erase_size = 1;
  return 0;
}

// --- Partitions on one device ---

#define PART_ERROR(part, format, ...) \
  vexaprog_error("%s (0x%x)" format, (part).name, (part).id __VA_OPT__(, ) __VA_ARGS__)

int check_copies(const vexaprog_part_t &part) {
  bool nand = part.target == VEXAPROG_NAND || part.target == VEXAPROG_SPI_NAND;
  // Several copies are accepted only on NAND, for phases below 0x10 whose name starts with "fsbl".
  // Types other than Binary have a bin_nb of 0 and pass.
  if (part.bin_nb <= 1 || (nand && part.id < 0x10 && !strncmp(part.name, "fsbl", 4))) return 0;
  PART_ERROR(part, ": multiple binary %d not supported", part.bin_nb);
  return -EINVAL;
}

int place_whole_device(vexaprog_part_t *part) {
  const vexaprog_dev_t &dev = *part->dev;
  const blk_desc *disk = dev.mmc ? mmc_get_blk_desc(dev.mmc) : nullptr;
  part->addr = 0;
  part->part_id = 0;
  part->size = disk ? u64{disk->lba} * disk->blksz : dev.end;
  return 0;
}

int place_boot_area(vexaprog_part_t *part) {
  if (part->target != VEXAPROG_MMC) {
    PART_ERROR(*part, ": hw partition not expected : %d", part->part_id);
    return -ENODEV;
  }
  part->size = part->dev->mmc->capacity_boot;
  return 0;
}

// A partition reaches up to the next one, or to the end of the usable range if it is the last:
// with starts at 0 and 0x40000 on a flash, the first gets 0x40000 bytes. The entries must be
// sorted, and equal addresses are an error because they would leave a size of 0.
int place_between(vexaprog_part_t *part, const vexaprog_part_t *next) {
  const vexaprog_dev_t &dev = *part->dev;
  if (next && next->addr <= part->addr) {
    PART_ERROR(*part, ": same address : 0x%llx == %s (0x%x): 0x%llx", part->addr, next->name, next->id, next->addr);
    return -EINVAL;
  }
  u64 end = next ? next->addr : dev.end;
  if (part->addr >= dev.end || end > dev.end) {
    PART_ERROR(*part, ": invalid address 0x%llx (max=0x%llx)", part->addr, dev.end);
    return -EINVAL;
  }
  if (part->addr < dev.first) {
    PART_ERROR(*part, ": invalid address 0x%llx (min=0x%llx)", part->addr, dev.first);
    return -EINVAL;
  }
  part->size = end - part->addr;
  return 0;
}

struct Present {
  u64 addr, size;
  const char *name;
};

// The name in `present` points into `info`, so the caller must keep `info` as long as it uses
// `present`.
bool find_on_card(const vexaprog_part_t &part, disk_partition *info, Present *present) {
  if (part_get_info(mmc_get_blk_desc(part.dev->mmc), part.part_id, info)) return false;
  *present = {info->start * info->blksz, info->size * info->blksz, info->name};
  return true;
}

bool find_on_flash(const vexaprog_part_t &part, Present *present) {
  const mtd_info *partition = mtd_partition_by_number(part.dev->mtd, ulong(part.part_id));
  if (partition) *present = {partition->offset, partition->size, partition->name};
  return partition;
}

// Checks that a partition exists as the layout describes it, unless its partition table will be rewritten.
int check_present(const vexaprog_part_t &part) {
  const vexaprog_dev_t &dev = *part.dev;
  disk_partition info;
  Present present;
  // Cards are checked unless they get a full update, flashes in every case, and RAM, which has
  // neither mmc nor mtd, not at all.
  if (dev.mmc ? dev.full_update : !dev.mtd) return 0;
  if (dev.mmc && !find_on_card(part, &info, &present)) {
    PART_ERROR(part, ":Couldn't find part %d on device mmc %d", part.part_id, dev.dev_id);
    return -ENODEV;
  }
  if (dev.mtd && !find_on_flash(part, &present)) {
    PART_ERROR(part, ":Couldn't find part %d on device mtd %s", part.part_id, dev.mtd->name);
    return -ENODEV;
  }
  if (present.addr != part.addr) {
    PART_ERROR(part, ": Bad address for partition %d (%s) = 0x%llx <> 0x%llx expected", part.part_id, present.name,
               present.addr, part.addr);
    return -ENODEV;
  }
  if (present.size == part.size) return 0;
  PART_ERROR(part, ": Bad size for partition %d (%s) at 0x%llx = 0x%llx <> 0x%llx expected", part.part_id, present.name,
             part.addr, present.size, part.size);
  return -ENODEV;
}

int place_part(vexaprog_part_t *part, const vexaprog_part_t *next, s16 *number) {
  if (int error = check_copies(*part)) return error;
  if (part->part_type == RAW_IMAGE) return place_whole_device(part);
  if (int error = part->is_boot_area() ? place_boot_area(part) : place_between(part, next)) return error;
  if (part->addr % part->dev->erase_size) {
    PART_ERROR(*part, ": not aligned address : 0x%llx on erase size 0x%x", part->addr, part->dev->erase_size);
    return -EINVAL;
  }
  // Boot areas keep their negative numbers and use up none of the others. The rest are counted
  // from 1 in order of address, and this number is what check_present looks up, together with the
  // address and size set above.
  if (part->is_boot_area()) return 0;
  part->part_id = (*number)++;
  return check_present(*part);
}

int place_parts(vexaprog_data *data, vexaprog_dev_t *dev) {
  // Large enough because parse_flash_layout rejects a layout with room for more entries than this.
  vexaprog_part_t *sorted[kLastPartitionPhase];
  int count = 0;
  for (int i = 0; i < data->layout.count; i++)
    if (data->layout.parts[size_t(i)].dev == dev) sorted[count++] = &data->layout.parts[size_t(i)];
  std::sort(sorted, sorted + count, [](const vexaprog_part_t *a, const vexaprog_part_t *b) {
    // Before numbering, part_id is negative for boot areas and 0 for all others. Boot areas thus
    // come first and are never the `next` of an ordinary partition, and the others follow by
    // address.
    return a->part_id != b->part_id ? a->part_id < b->part_id : a->addr < b->addr;
  });
  s16 number = 1;
  for (int i = 0; i < count; i++)
    if (int error = place_part(sorted[i], i + 1 < count ? sorted[i + 1] : nullptr, &number)) return error;
  return 0;
}

}  // namespace

int vexaprog_open_devices(vexaprog_data *data) {
  if (int error = sort_into_devices(data)) return error;
  for (vexaprog_dev_t &dev : std::span{data->dev, size_t(data->dev_nb)}) {
    if (int error = open_device(&dev)) return error;
    if (int error = place_parts(data, &dev)) return error;
  }
  return 0;
}

}  // namespace tarn
