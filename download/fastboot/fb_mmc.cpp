// Flashing and erasing the partitions that the host names.
#include "download/fastboot/fb_mmc.h"

#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "download/fastboot/image_sparse.h"
#include "drivers/block/partitions/gpt.h"
#include "drivers/block/partitions/part_dos.h"
#include "drivers/core/device.h"
#include "drivers/mmc/mmc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr char kFlashFunction[] = "fastboot_mmc_flash_write";

// Logs the reason and tells the host.
void fail(const char *reason, char *response) {
  log_err(LOGC_NONE, "%s\n", reason);
  fastboot_fail(reason, response);
}

blk_desc *fastboot_mmc_get_dev(char *response) {
  blk_desc *dev = blk_get_dev("mmc", FASTBOOT_MMC_DEV);
  if (dev && dev->type != DEV_TYPE_UNKNOWN) return dev;
  fail("invalid mmc device", response);
  return nullptr;
}

// The size of the image in bytes, rounded up to whole blocks.
u64 blocks_of(const storage::DiskArea &area, const Download &image) {
  return align_up(u64{image.size}, u64{area.unit()});
}

// --- Hardware partitions of the eMMC ---

int boot_partition(const char *name) { return !strcmp(name, "mmc1boot0") ? 1 : !strcmp(name, "mmc1boot1") ? 2 : 0; }

std::optional<storage::DiskArea> find_hwpart(int number, char *response) {
  blk_desc *dev = fastboot_mmc_get_dev(response);
  if (!dev) return std::nullopt;
  if (blk_desc *hwpart = blk_area(dev, number)) return storage::DiskArea{hwpart, 0, hwpart->lba};
  fail("Failed to select hwpart", response);
  return std::nullopt;
}

void write_boot_partition(int number, const Download &image, char *response) {
  auto area = find_hwpart(number, response);
  if (!area) return;
  int error = area->write_all(image.bytes());
  if (error == -ENOSPC) {
    fail("Image size too large", response);
  } else if (error) {
    log_err(LOGC_NONE, "Failed to write EMMC_BOOT%d\n", number);
    fastboot_fail("Failed to write EMMC_BOOT part", response);
  } else {
    printf("........ wrote %llu bytes to EMMC_BOOT%d\n", blocks_of(*area, image), number);
    fastboot_okay(nullptr, response);
  }
}

void erase_hwpart(int number, char *response) {
  auto area = find_hwpart(number, response);
  if (!area) return;
  if (!area->erase()) {
    printf("........ erased %llu bytes from mmc hwpart[%d]\n", area->size(), number);
    fastboot_okay(nullptr, response);
    return;
  }
  log_err(LOGC_NONE, "Failed to erase mmc hwpart[%d]\n", number);
  if (number) log_err(LOGC_NONE, "Failed to erase EMMC_BOOT%d\n", number);
  fastboot_fail(number ? "Failed to erase EMMC_BOOT part" : "Failed to erase EMMC_USER", response);
}

// --- Partition tables ---

struct TableKind {
  const char *name;
  const char *announcement;
  const char *refusal, *invalid;
  const char *failure;
  int (*check)(blk_desc *dev, const Download &image);
  int (*write)(blk_desc *dev, const Download &image);
};

constexpr TableKind kTables[] = {
    {
        "gpt",
        "updating MBR, Primary and Backup GPT(s)",
        "invalid GPT - refusing to write to flash",
        "invalid GPT partition",
        "writing GPT partitions failed",
        [](blk_desc *dev, const Download &image) { return is_valid_gpt_buf(dev, image.data(), image.size); },
        [](blk_desc *dev, const Download &image) {
          return write_mbr_and_gpt_partitions(dev, image.data(), image.size);
        },
    },
    {
        "mbr",
        "updating MBR",
        "invalid MBR - refusing to write to flash",
        "invalid MBR partition",
        "writing MBR partition failed",
        [](blk_desc *dev, const Download &image) {
          return image.size < dev->blksz ? -EINVAL : is_valid_dos_buf(image.data());
        },
        [](blk_desc *dev, const Download &image) { return write_mbr_sector(dev, image.data()); },
    },
};

void write_table(const TableKind &kind, const Download &image, char *response) {
  blk_desc *dev = fastboot_mmc_get_dev(response);
  if (!dev) return;
  printf("%s: %s\n", kFlashFunction, kind.announcement);
  if (kind.check(dev, image)) {
    printf("%s: %s\n", kFlashFunction, kind.refusal);
    fastboot_fail(kind.invalid, response);
  } else if (kind.write(dev, image)) {
    printf("%s: %s\n", kFlashFunction, kind.failure);
    fastboot_fail(kind.failure, response);
  } else {
    puts("........ success\n");
    fastboot_okay(nullptr, response);
  }
}

// --- Images ---

void flash_raw(storage::DiskArea &area, const char *name, const Download &image, char *response) {
  if (area.begin(image.size)) {
    log_err(LOGC_NONE, "too large for partition: '%s'\n", name);
    fastboot_fail("too large for partition", response);
    return;
  }
  puts("Flashing Raw Image\n");
  if (area.write(0, image.bytes())) {
    log_err(LOGC_NONE, "failed writing to device %d\n", area.device()->devnum);
    fastboot_fail("failed writing to device", response);
    return;
  }
  printf("........ wrote %llu bytes to '%s'\n", blocks_of(area, image), name);
  fastboot_okay(nullptr, response);
}

bool is_kernel_update(const char *name) { return !strncasecmp(name, "zimage", 6); }

// Cards erase whole groups of blocks. To keep the data of neighbouring partitions, groups that are only partly in this
// partition are not erased; its blocks in them are overwritten with zeros.
void erase_partition(storage::DiskArea &area, const char *name, char *response) {
  mmc *card = find_mmc_device(area.device()->devnum);
  lbaint_t group = card && card->erase_grp_size ? card->erase_grp_size : 1;
  lbaint_t first = (area.start() + group - 1) / group * group, end = area.start() + area.count();
  lbaint_t count = area.count() < group || end < first ? 0 : (end - first) / group * group;
  printf("Erasing blocks %llu to %llu due to alignment\n", u64(first), u64(first + count));
  if (area.erase()) {
    log_err(LOGC_NONE, "failed erasing from device %d\n", area.device()->devnum);
    fastboot_fail("failed erasing from device", response);
    return;
  }
  printf("........ erased %llu bytes from '%s'\n", area.size(), name);
  fastboot_okay(nullptr, response);
}

}  // namespace

void fastboot_mmc_flash_write(const char *cmd, const Download &image, char *response) {
  const char *name = cmd ? cmd : "";
  for (const TableKind &kind : kTables) {
    if (strcmp(name, kind.name)) continue;
    write_table(kind, image, response);
    return;
  }
  if (int number = boot_partition(name)) {
    write_boot_partition(number, image, response);
    return;
  }
  if (is_kernel_update(name)) {
    if (blk_desc *dev = fastboot_mmc_get_dev(response)) fb_mmc_update_zimage(dev, image, response);
    return;
  }
  auto area = strcmp(name, "mmc1") ? fastboot_mmc_find_area(name, response) : find_hwpart(0, response);
  if (!area) return;
  if (!is_sparse_image(image.bytes())) {
    flash_raw(*area, name, image, response);
  } else {
    printf("Flashing sparse image at offset %llu\n", u64(area->start()));
    if (!write_sparse_image(*area, name, image.bytes(), response)) fastboot_okay(nullptr, response);
  }
  (void)area->finish(image.size);  // even after an error: some blocks may have been written
}

void fastboot_mmc_erase(const char *cmd, char *response) {
  const char *name = cmd ? cmd : "";
  if (!fastboot_mmc_get_dev(response)) return;
  if (int number = boot_partition(name)) erase_hwpart(number, response);
  else if (!strcmp(name, "mmc1")) erase_hwpart(0, response);
  else if (auto area = fastboot_mmc_find_area(name, response)) erase_partition(*area, name, response);
}

}  // namespace tarn
