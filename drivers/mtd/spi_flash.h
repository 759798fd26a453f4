// Serial NOR flash.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

int spi_flash_probe_bus_cs(uint busnum, uint cs, udevice **devp);
int spi_flash_read_dm(udevice *dev, u32 offset, size_t len, void *buf);
int spi_flash_write_dm(udevice *dev, u32 offset, size_t len, const void *buf);
int spi_flash_erase_dm(udevice *dev, u32 offset, size_t len);

}  // namespace tarn
