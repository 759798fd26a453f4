// Serial NOR flash. No controller is driven yet, so none is found.
#include "drivers/mtd/spi_flash.h"

#include "lib/error_codes.h"

namespace tarn {

int spi_flash_probe_bus_cs(uint busnum, uint cs, udevice **devp) { return -ENODEV; }
spi_flash *spi_flash_probe(uint busnum, uint cs, uint max_hz, uint spi_mode) { return nullptr; }
int spi_flash_read_dm(udevice *dev, u32 offset, size_t len, void *buf) { return -ENODEV; }
int spi_flash_write_dm(udevice *dev, u32 offset, size_t len, const void *buf) { return -ENODEV; }
int spi_flash_erase_dm(udevice *dev, u32 offset, size_t len) { return -ENODEV; }

}  // namespace tarn
