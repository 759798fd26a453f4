// Where fastboot writes to: the second card device, its partitions and its hardware partitions.
#pragma once

#include "download/fastboot/fastboot.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"

namespace tarn {

constexpr int FASTBOOT_MMC_DEV = 1;
constexpr lbaint_t FASTBOOT_MAX_BLK_WRITE = 16384;  // in one piece

// A downloaded image, and its place in memory: what lies behind it may be free.
struct Download {
  ulong address;
  u32 size;
  const u8 *data() const { return reinterpret_cast<const u8 *>(address); }
  ByteView bytes() const { return bytes_at(data(), size); }
};

// The number of the partition (0: a whole device or a raw area), or a negative error with the answer written.
[[nodiscard]] int fastboot_mmc_get_part_info(const char *name, blk_desc **dev_desc, disk_partition *part_info,
                                             char *response);

void fastboot_mmc_flash_write(const char *cmd, const Download &image, char *response);
void fastboot_mmc_erase(const char *cmd, char *response);

// The number of blocks done in order, from the first one; without a buffer they are erased.
lbaint_t fb_mmc_blk_write(blk_desc *dev, lbaint_t start, lbaint_t blkcnt, const void *buffer);

// Puts a new kernel into the boot image that the partition "boot" holds.
void fb_mmc_update_zimage(blk_desc *dev, const Download &kernel, char *response);

}  // namespace tarn
