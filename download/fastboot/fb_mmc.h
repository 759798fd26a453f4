// The medium that fastboot writes to: MMC device 1 with its partitions and hardware partitions.
#pragma once

#include <optional>

#include "download/fastboot/fastboot.h"
#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "storage/place.h"

namespace tarn {

constexpr int FASTBOOT_MMC_DEV = 1;

// A downloaded image. Stored by address, because free memory after the image may be used as a buffer.
struct Download {
  ulong address;
  u32 size;
  const u8 *data() const { return reinterpret_cast<const u8 *>(address); }
  ByteView bytes() const { return bytes_at(data(), size); }
};

// Finds the partition for a name that the host uses. If there is none, writes the answer and returns nothing. Sets
// `*part` to its number, 0 for a whole device; leaves it unchanged for a raw area.
std::optional<storage::DiskArea> fastboot_mmc_find_area(const char *name, char *response, int *part = nullptr);

void fastboot_mmc_flash_write(const char *cmd, const Download &image, char *response);
void fastboot_mmc_erase(const char *cmd, char *response);

// Replaces the kernel in the boot image on the partition "boot".
void fb_mmc_update_zimage(blk_desc *dev, const Download &kernel, char *response);

}  // namespace tarn
