// Flashing and erasing what the host names.
#include "download/fastboot/fb_mmc.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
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

lbaint_t blocks_of(const blk_desc *dev, u64 bytes) { return (bytes + dev->blksz - 1) / dev->blksz; }

// --- Boot areas of the eMMC, which have no partitions ---

int boot_partition(const char *name) { return !strcmp(name, "mmc1boot0") ? 1 : !strcmp(name, "mmc1boot1") ? 2 : 0; }

bool erase_whole_hwpart(blk_desc *dev, uint hwpart) {
  if (fb_mmc_blk_write(dev, 0, dev->lba, nullptr) != dev->lba) {
    log_err(LOGC_NONE, "Failed to erase mmc hwpart[%u]\n", hwpart);
    return false;
  }
  printf("........ erased %llu bytes from mmc hwpart[%u]\n", u64(dev->lba * dev->blksz), hwpart);
  return true;
}

void write_boot_partition(blk_desc *dev, int number, const Download &image, char *response) {
  lbaint_t blocks = blocks_of(dev, image.size);
  if (blocks > dev->lba) {
    fail("Image size too large", response);
  } else if (fb_mmc_blk_write(dev, 0, blocks, image.data()) != blocks) {
    log_err(LOGC_NONE, "Failed to write EMMC_BOOT%d\n", number);
    fastboot_fail("Failed to write EMMC_BOOT part", response);
  } else {
    printf("........ wrote %llu bytes to EMMC_BOOT%d\n", u64(blocks * dev->blksz), number);
    fastboot_okay(nullptr, response);
  }
}

void erase_boot_partition(blk_desc *dev, int number, char *response) {
  if (erase_whole_hwpart(dev, number)) {
    fastboot_okay(nullptr, response);
    return;
  }
  log_err(LOGC_NONE, "Failed to erase EMMC_BOOT%d\n", number);
  fastboot_fail("Failed to erase EMMC_BOOT part", response);
}

// Without an image the partition is erased.
void fb_mmc_boot_ops(int number, const Download *image, char *response) {
  blk_desc *dev = fastboot_mmc_get_dev(response);
  if (!dev) return;
  dev = blk_area(dev, number);
  if (!dev) fail("Failed to select hwpart", response);
  else if (image) write_boot_partition(dev, number, *image, response);
  else erase_boot_partition(dev, number, response);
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

lbaint_t write_sparse(sparse_storage *info, lbaint_t blk, lbaint_t blkcnt, const void *buffer) {
  return fb_mmc_blk_write(static_cast<blk_desc *>(info->priv), blk, blkcnt, buffer);
}

void flash_sparse(blk_desc *dev, const disk_partition &area, const char *name, const Download &image, char *response) {
  printf("Flashing sparse image at offset %llu\n", u64(area.start));
  sparse_storage storage = {
      .blksz = area.blksz,
      .start = area.start,
      .size = area.size,
      .priv = dev,
      .write = write_sparse,
      .reserve = [](sparse_storage *, lbaint_t, lbaint_t blkcnt) { return blkcnt; },
      .mssg = fastboot_fail,
  };
  if (!write_sparse_image(&storage, name, image.bytes(), response)) fastboot_okay(nullptr, response);
}

void flash_raw(blk_desc *dev, const disk_partition &area, const char *name, const Download &image, char *response) {
  lbaint_t blocks = blocks_of(dev, image.size);
  if (blocks > area.size) {
    log_err(LOGC_NONE, "too large for partition: '%s'\n", name);
    fastboot_fail("too large for partition", response);
    return;
  }
  puts("Flashing Raw Image\n");
  if (fb_mmc_blk_write(dev, area.start, blocks, image.data()) != blocks) {
    log_err(LOGC_NONE, "failed writing to device %d\n", dev->devnum);
    fastboot_fail("failed writing to device", response);
    return;
  }
  printf("........ wrote %llu bytes to '%s'\n", u64(blocks * dev->blksz), name);
  fastboot_okay(nullptr, response);
}

bool find_area(const char *name, blk_desc **dev, disk_partition *area, char *response) {
  if (strcmp(name, "mmc1")) return fastboot_mmc_get_part_info(name, dev, area, response) >= 0;
  *dev = fastboot_mmc_get_dev(response);
  return *dev && !part_get_info_whole_disk(*dev, area);
}

bool is_kernel_update(const char *name) { return !strncasecmp(name, "zimage", 6); }

// Erasing works on whole groups of blocks: neighbours must not lose theirs.
void erase_partition(blk_desc *dev, const disk_partition &area, const char *name, char *response) {
  mmc *card = find_mmc_device(dev->devnum);
  lbaint_t group = card && card->erase_grp_size ? card->erase_grp_size : 1;
  lbaint_t first = (area.start + group - 1) / group * group, end = area.start + area.size;
  lbaint_t count = area.size < group || end < first ? 0 : (end - first) / group * group;
  printf("Erasing blocks %llu to %llu due to alignment\n", u64(first), u64(first + count));
  if (fb_mmc_blk_write(dev, first, count, nullptr) != count) {
    log_err(LOGC_NONE, "failed erasing from device %d\n", dev->devnum);
    fastboot_fail("failed erasing from device", response);
    return;
  }
  printf("........ erased %llu bytes from '%s'\n", u64(count * dev->blksz), name);
  fastboot_okay(nullptr, response);
}

}  // namespace

lbaint_t fb_mmc_blk_write(blk_desc *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer) {
  auto *data = static_cast<const u8 *>(buffer);
  lbaint_t done = 0;
  while (done < blkcnt) {
    lbaint_t piece = std::min(blkcnt - done, FASTBOOT_MAX_BLK_WRITE);
    ulong result =
        data ? blk_dwrite(dev, start + done, piece, data + done * dev->blksz) : blk_derase(dev, start + done, piece);
    if (result != piece) return done + (result < piece ? result : 0);
    done += piece;
    schedule();
  }
  return done;
}

void fastboot_mmc_flash_write(const char *cmd, const Download &image, char *response) {
  const char *name = cmd ? cmd : "";
  for (const TableKind &kind : kTables) {
    if (strcmp(name, kind.name)) continue;
    write_table(kind, image, response);
    return;
  }
  if (int number = boot_partition(name)) {
    fb_mmc_boot_ops(number, &image, response);
    return;
  }
  if (is_kernel_update(name)) {
    if (blk_desc *dev = fastboot_mmc_get_dev(response)) fb_mmc_update_zimage(dev, image, response);
    return;
  }
  blk_desc *dev;
  disk_partition area;
  if (!find_area(name, &dev, &area, response)) return;
  auto *flash = is_sparse_image(image.bytes()) ? flash_sparse : flash_raw;
  flash(dev, area, name, image, response);
  part_blocks_changed(dev, area.start, area.size);
}

void fastboot_mmc_erase(const char *cmd, char *response) {
  const char *name = cmd ? cmd : "";
  blk_desc *dev = fastboot_mmc_get_dev(response);
  if (!dev) return;
  if (int number = boot_partition(name)) {
    fb_mmc_boot_ops(number, nullptr, response);
    return;
  }
  if (!strcmp(name, "mmc1")) {
    if (erase_whole_hwpart(dev, 0)) fastboot_okay(nullptr, response);
    else fastboot_fail("Failed to erase EMMC_USER", response);
    part_blocks_changed(dev, 0, dev->lba);
    return;
  }
  disk_partition area;
  if (fastboot_mmc_get_part_info(name, &dev, &area, response) < 0) return;
  erase_partition(dev, area, name, response);
  part_blocks_changed(dev, area.start, area.size);
}

}  // namespace tarn
