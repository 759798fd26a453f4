// Serial NOR flash chips as devices.
#include "drivers/mtd/spi_flash.h"

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd_partitions.h"
#include "drivers/mtd/ubi/ubi.h"
#include "lib/error_codes.h"
#include "spi_nor.h"

namespace tarn {
namespace {

// Connects a serial NOR chip on an SPI bus to the device model and registers it as an MTD device.
// Callers go through the class functions at the end, which look up the driver's operations; these
// turn the device into its `spi_nor` record and hand the work to the embedded `mtd_info`. That
// record is shared by all of them and filled by the probe, so a device must be probed before it is
// read, written or erased.
spi_nor *nor_of(const udevice *dev) { return uclass_priv<spi_nor>(dev); }
const dm_spi_flash_ops *operations(const udevice *dev) { return driver_ops<dm_spi_flash_ops>(dev); }

// --- The driver ---

int spi_flash_std_read(udevice *dev, u32 offset, size_t len, void *buf) {
  mtd_info *mtd = &nor_of(dev)->mtd;
  size_t retlen = 0;
  // The count in `retlen` is dropped, so the caller learns only whether the read succeeded, not
  // how far it got.
  return mtd->_read(mtd, offset, len, &retlen, static_cast<u8 *>(buf));
}

int spi_flash_std_write(udevice *dev, u32 offset, size_t len, const void *buf) {
  mtd_info *mtd = &nor_of(dev)->mtd;
  size_t retlen = 0;
  return mtd_write(mtd, offset, len, &retlen, static_cast<const u8 *>(buf));
}

int spi_flash_std_erase(udevice *dev, u32 offset, size_t len) {
  mtd_info *mtd = &nor_of(dev)->mtd;
  // Both the start and the length must be multiples of the erase size. A size of 0 is refused
  // first, so no remainder is taken with it.
  if (!mtd->erasesize || mtd_mod_by_eb(offset, mtd) || mtd_mod_by_eb(len, mtd)) return -EINVAL;
  erase_info instr{.addr = offset, .len = len};
  return mtd_erase(mtd, &instr);
}

int spi_flash_std_get_sw_write_prot(udevice *dev) { return spi_flash_cmd_get_sw_write_prot(nor_of(dev)); }

int spi_flash_std_probe(udevice *dev) {
  spi_nor *nor = nor_of(dev);
  nor->dev = dev;
  nor->spi = parent_priv<spi_slave>(dev);
  if (!nor->spi) {
    printf("SF: Failed to set up slave\n");
    return -ENODEV;
  }
  if (int error = spi_claim_bus(nor->spi)) return error;
  // The bus is released when the function returns, so the cleanup after a failure below still runs
  // with the bus claimed.
  ScopeExit release{[&] { spi_release_bus(nor->spi); }};
  int error = spi_nor_scan(nor);
  // The scan comes first because registration needs the description of the chip that it finds.
  if (!error) error = add_mtd_device(&nor->mtd);
  if (error) {
    (void)spi_nor_remove(nor);  // the next probe must find the chip in its initial mode
    free(nor->manufacturer_sfdp);
  }
  return error;
}

// Unregisters the memory even if the chip reports an error, because its record is freed with the device. UBI may still
// use it, so it is detached first.
int spi_flash_std_remove(udevice *dev) {
  spi_nor *nor = nor_of(dev);
  if (mtd_is_used(&nor->mtd)) ubi_detach();
  int error = spi_nor_remove(nor);
  // The SFDP copy is freed only once the memory is unregistered. The result returned is the
  // chip's, not that of unregistering.
  if (!del_mtd_device(&nor->mtd)) free(nor->manufacturer_sfdp);
  return error;
}

constexpr udevice_id spi_flash_std_ids[] = {{"jedec,spi-nor"}, {}};

constexpr dm_spi_flash_ops spi_flash_std_ops = {
    .read = spi_flash_std_read,
    .write = spi_flash_std_write,
    .erase = spi_flash_std_erase,
    .get_sw_write_prot = spi_flash_std_get_sw_write_prot,
};

// Returns null if the chip at this chip select is not a flash memory.
udevice *flash_at(const spi_slave *slave) {
  return device_get_uclass_id(slave->dev) == UCLASS_SPI_FLASH ? slave->dev : nullptr;
}

}  // namespace

DRIVER(jedec_spi_nor) = {
    .name = "jedec_spi_nor",
    .id = UCLASS_SPI_FLASH,
    .of_match = spi_flash_std_ids,
    .probe = spi_flash_std_probe,
    .remove = spi_flash_std_remove,
    .ops = &spi_flash_std_ops,
    .flags = DRVF_OS_PREPARE,
};

// The class reserves one `spi_nor` for each device. This is the record that `nor_of` returns, so
// pointers to it are valid only as long as the device's private data.
UCLASS_DRIVER(spi_flash) = {
    .name = "spi_flash",
    .id = UCLASS_SPI_FLASH,
    .per_device_auto = sizeof(spi_nor),
};

// --- The class ---

int spi_flash_read_dm(udevice *dev, u32 offset, size_t len, void *buf) {
  return operations(dev)->read(dev, offset, len, buf);
}
int spi_flash_write_dm(udevice *dev, u32 offset, size_t len, const void *buf) {
  return operations(dev)->write(dev, offset, len, buf);
}
int spi_flash_erase_dm(udevice *dev, u32 offset, size_t len) { return operations(dev)->erase(dev, offset, len); }

// If the chip select holds another kind of device, `*devp` becomes null and the result is -ENODEV.
// If the lookup itself fails, `*devp` is left as it was.
int spi_flash_probe_bus_cs(uint busnum, uint cs, udevice **devp) {
  udevice *bus;
  spi_slave *slave;
  if (int error = spi_get_bus_and_cs(busnum, cs, &bus, &slave)) return error;
  *devp = flash_at(slave);
  return *devp ? 0 : -ENODEV;
}

// Passes the driver's name and a device name such as "spi_flash@0:1" to the lookup. Any failure
// gives null, without the reason. The result belongs to the device, so the caller must not free
// it.
spi_flash *spi_flash_probe(uint busnum, uint cs, uint max_hz, uint spi_mode) {
  char name[30];
  snprintf(name, sizeof name, "spi_flash@%d:%d", busnum, cs);
  udevice *bus;
  spi_slave *slave;
  if (_spi_get_bus_and_cs(busnum, cs, max_hz, spi_mode, "jedec_spi_nor", name, &bus, &slave)) return nullptr;
  udevice *dev = flash_at(slave);
  return dev ? nor_of(dev) : nullptr;
}

}  // namespace tarn
