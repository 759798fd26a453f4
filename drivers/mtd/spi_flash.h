// Serial NOR flash as a class of devices, addressed by bytes. Each chip is also a flash memory of drivers/mtd.
#pragma once

#include "lib/types.h"

namespace tarn {

struct spi_nor;
struct udevice;
using spi_flash = spi_nor;

struct dm_spi_flash_ops {
  int (*read)(udevice *dev, u32 offset, size_t len, void *buf);
  int (*write)(udevice *dev, u32 offset, size_t len, const void *buf);
  int (*erase)(udevice *dev, u32 offset, size_t len);
  int (*get_sw_write_prot)(udevice *dev);  // returns the status register's protection bits
};

// These find the chip with these numbers. The first one only finds chips that the device tree describes.
[[nodiscard]] int spi_flash_probe_bus_cs(uint busnum, uint cs, udevice **devp);
spi_flash *spi_flash_probe(uint busnum, uint cs, uint max_hz, uint spi_mode);  // null when there is none

// These return -EINVAL if the range isn't in the chip.
[[nodiscard]] int spi_flash_read_dm(udevice *dev, u32 offset, size_t len, void *buf);
[[nodiscard]] int spi_flash_write_dm(udevice *dev, u32 offset, size_t len, const void *buf);
[[nodiscard]] int spi_flash_erase_dm(udevice *dev, u32 offset, size_t len);

}  // namespace tarn
