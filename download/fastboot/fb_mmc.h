// Where fastboot writes to: the second card device, its partitions and its hardware partitions.
#pragma once

#include <optional>

#include "download/fastboot/fastboot.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "storage/place.h"

namespace tarn {

constexpr int FASTBOOT_MMC_DEV = 1;

// A downloaded image, and its place in memory: what lies behind it may be free.
struct Download {
  ulong address;
  u32 size;
  const u8 *data() const { return reinterpret_cast<const u8 *>(address); }
  ByteView bytes() const { return bytes_at(data(), size); }
};

// What the host calls a partition; nothing with the answer written when there is none. `part` gets its number, 0 for a
// whole device or a raw area.
std::optional<storage::DiskArea> fastboot_mmc_find_area(const char *name, char *response, int *part = nullptr);

void fastboot_mmc_flash_write(const char *cmd, const Download &image, char *response);
void fastboot_mmc_erase(const char *cmd, char *response);

// Puts a new kernel into the boot image that the partition "boot" holds.
void fb_mmc_update_zimage(blk_desc *dev, const Download &kernel, char *response);

}  // namespace tarn
