// SPI buses: a controller's children are its chips, one for each chip select, and a transfer is a run of bits while the
// chip is selected.
#pragma once

#include "lib/types.h"

namespace tarn {

struct spi_controller_mem_ops;
struct udevice;

enum spi_mode_bits : u32 {
  SPIM_CPHA = 0x1,
  SPIM_CPOL = 0x2,
  SPIM_CS_HIGH = 0x4,
  SPIM_LSB_FIRST = 0x8,
  SPIM_3WIRE = 0x10,
  SPIM_HALF_DUPLEX = 0x80,
  SPIM_TX_DUAL = 0x200,
  SPIM_TX_QUAD = 0x400,
  SPIM_RX_DUAL = 0x1000,
  SPIM_RX_QUAD = 0x2000,
  SPIM_TX_OCTAL = 0x4000,
  SPIM_RX_OCTAL = 0x8000,
};

constexpr uint SPI_DEFAULT_SPEED_HZ = 100000;

constexpr ulong SPIX_BEGIN = 1;  // select the chip before the transfer
constexpr ulong SPIX_END = 2;    // and release it afterwards

// The data that the class keeps for each bus: the present settings of its controller.
struct dm_spi_bus {
  u32 max_hz;  // 0: no limit
  u32 speed;   // 0: unknown
  u32 mode;
};

// A chip's settings from its node (`parent_plat`), and those in use (`parent_priv`).
struct dm_spi_slave_plat {
  u32 cs;
  u32 max_hz;
  u32 mode;
};
struct spi_slave {
  udevice *dev;
  u32 max_hz;
  u32 mode;
  u32 wordlen;         // bits
  u32 max_read_size;   // the most data bytes in one read; 0: no limit
  u32 max_write_size;  // the most bytes in one write, with command and address; 0: no limit
  void *memory_map;
  u8 flags;
};

struct spi_cs_info {
  udevice *dev;
};

// The functions of a controller's driver. Those with `dev` get the chip, those with `bus` the controller.
struct dm_spi_ops {
  int (*claim_bus)(udevice *dev);
  int (*release_bus)(udevice *dev);
  int (*set_wordlen)(udevice *bus, uint wordlen);
  int (*xfer)(udevice *dev, uint bitlen, const void *dout, void *din, ulong flags);
  const spi_controller_mem_ops *mem_ops;
  int (*set_speed)(udevice *bus, uint hz);
  int (*set_mode)(udevice *bus, uint mode);
  int (*cs_info)(udevice *bus, uint cs, spi_cs_info *info);
  int (*get_mmap)(udevice *dev, ulong *map_base, uint *map_size, uint *offset);
};

[[nodiscard]] int dm_spi_claim_bus(udevice *dev);
void dm_spi_release_bus(udevice *dev);
[[nodiscard]] int dm_spi_xfer(udevice *dev, uint bitlen, const void *dout, void *din, ulong flags);
[[nodiscard]] int spi_claim_bus(spi_slave *slave);
void spi_release_bus(spi_slave *slave);
[[nodiscard]] int spi_xfer(spi_slave *slave, uint bitlen, const void *dout, void *din, ulong flags);
[[nodiscard]] int spi_set_speed_mode(udevice *bus, uint speed, uint mode);

// Chips by the numbers of bus and chip select. `find` does not probe.
[[nodiscard]] int spi_find_chip_select(udevice *bus, uint cs, udevice **devp);
[[nodiscard]] int spi_find_bus_and_cs(uint busnum, uint cs, udevice **busp, udevice **devp);
[[nodiscard]] int spi_get_bus_and_cs(uint busnum, uint cs, udevice **busp, spi_slave **slavep);
// Also sets speed and mode. If the device tree doesn't describe the chip, creates a device with the given driver.
[[nodiscard]] int _spi_get_bus_and_cs(uint busnum, uint cs, uint speed, uint mode, const char *drv_name,
                                      const char *dev_name, udevice **busp, spi_slave **slavep);

}  // namespace tarn
