// Serial NAND chips: their data, the format of the makers' tables, and the register access that the makers' functions
// need.
#pragma once

#include "drivers/mtd/nand/nand_device.h"
#include "drivers/spi/spi_mem.h"

namespace tarn {

struct spinand_device;

struct spinand_id {
  u8 data[4];  // the maker is in byte 1, the device in byte 2
  int len;
};

// Commands for one purpose, the best first.
struct spinand_op_variants {
  const spi_mem_op *ops;
  uint nops;

  template <size_t count>
  constexpr spinand_op_variants(const spi_mem_op (&list)[count]) : ops{list}, nops{count} {}
};

// The commands of one chip.
struct spinand_op_lists {
  spinand_op_variants read_cache, write_cache, update_cache;
};

struct spinand_ecc_info {
  // Returns the number of corrected bits or -EBADMSG, from the status after a page was loaded. If null, the usual two
  // status bits are used.
  int (*get_status)(spinand_device *spinand, u8 status);
  const mtd_ooblayout_ops *ooblayout;
};

enum spinand_flags : u32 {
  SPINAND_HAS_QE_FLAG = 0x1,  // using four data lines must be switched on
  SPINAND_HAS_CR_FLAG = 0x2,  // continuous reading of pages must be switched off
};

struct spinand_info {
  const char *model;
  u8 devid;
  u32 flags;
  nand_memory_organization memorg;
  nand_ecc_req eccreq;
  spinand_ecc_info eccinfo;
  spinand_op_lists op_variants;
  int (*select_target)(spinand_device *spinand, uint target);
};

struct spinand_manufacturer_ops {
  int (*detect)(spinand_device *spinand);  // 1: the chip is one of this maker's; 0: it isn't
  int (*init)(spinand_device *spinand);
  void (*cleanup)(spinand_device *spinand);
};

struct spinand_manufacturer {
  u8 id;
  const char *name;
  const spinand_manufacturer_ops *ops;
};

extern const spinand_manufacturer gigadevice_spinand_manufacturer, macronix_spinand_manufacturer,
    micron_spinand_manufacturer, toshiba_spinand_manufacturer, winbond_spinand_manufacturer;

// The shortest time that each operation has taken so far, in microseconds; 0: unknown.
struct spinand_busy_times {
  ulong load, program, erase;
};

struct spinand_device {
  nand_device base;
  spi_slave *slave;
  spinand_id id;
  u32 flags;
  struct {
    const spi_mem_op *read_cache, *write_cache, *update_cache;
  } op_templates;
  int (*select_target)(spinand_device *spinand, uint target);
  uint cur_target;
  spinand_ecc_info eccinfo;
  u8 *cfg_cache;   // the configuration register of each die
  u8 *databuf;     // a page and its spare area
  u8 *oobbuf;      // the spare area in `databuf`
  u8 *scratchbuf;  // for registers
  const spinand_manufacturer *manufacturer;
  void *priv;
  spinand_busy_times busy_times;
};

inline spinand_device *nand_to_spinand(nand_device *nand) { return reinterpret_cast<spinand_device *>(nand); }
inline spinand_device *mtd_to_spinand(mtd_info *mtd) { return nand_to_spinand(mtd_to_nanddev(mtd)); }

// Feature registers.
constexpr u8 kSpinandBlockLock = 0xa0, kSpinandConfig = 0xb0, kSpinandStatus = 0xc0;
constexpr u8 kConfigQuadEnable = 0x01, kConfigEccEnable = 0x10, kConfigOtpEnable = 0x40;
constexpr u8 kStatusBusy = 0x01, kStatusEraseFailed = 0x04, kStatusProgramFailed = 0x08;
constexpr u8 spinand_ecc_status(u8 status) { return status >> 4 & 3; }
constexpr u8 kEccNoBitflips = 0, kEccHasBitflips = 1, kEccUncorrectable = 2;

[[nodiscard]] int spinand_read_reg_op(spinand_device *spinand, u8 reg, u8 *val);
[[nodiscard]] int spinand_write_reg_op(spinand_device *spinand, u8 reg, u8 val);
[[nodiscard]] int spinand_upd_cfg(spinand_device *spinand, u8 mask, u8 val);  // of the selected die
[[nodiscard]] int spinand_select_target(spinand_device *spinand, uint target);
[[nodiscard]] int spinand_wait(spinand_device *spinand, u8 *status);  // until the chip is ready
[[nodiscard]] int spinand_write_enable_op(spinand_device *spinand);
// For a maker's detect(): finds the device in the table, and chooses the commands that the controller supports.
[[nodiscard]] int spinand_match_and_init(spinand_device *spinand, const spinand_info *table, uint table_size, u8 devid);

// The operations of the chip as a flash memory.
extern const nand_ops spinand_ops;
void spinand_install_mtd_hooks(mtd_info *mtd);

}  // namespace tarn
