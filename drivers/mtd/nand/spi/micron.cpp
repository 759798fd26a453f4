// Micron's serial NAND chips.
#include "spinand_tables.h"

namespace tarn {
namespace {

constexpr u8 kDieSelect = 0xd0, kSecondDie = 0x40;
constexpr u8 kContinuousRead = 0x01;  // in the configuration register

constexpr const mtd_ooblayout_ops &micron_8_ooblayout = kUpperHalfIsEcc<2>;

// The ECC field of the status has three bits instead of the usual two. Each value means a range of corrected bits, and
// this returns its upper end.
int micron_8_ecc_get_status(spinand_device *, u8 status) {
  switch (status & 0xf0) {
    case 0x00: return 0;
    case 0x10: return 3;
    case 0x20: return -EBADMSG;
    case 0x30: return 6;
    case 0x50: return 8;
    default: return -EINVAL;
  }
}

int micron_select_target(spinand_device *spinand, uint target) {
  if (target > 1) return -EINVAL;
  return spinand_write_reg_op(spinand, kDieSelect, target ? kSecondDie : 0);
}

// Switches off continuous reading: in this mode, a die ignores the column, so its spare areas can't be read.
int micron_spinand_init(spinand_device *spinand) {
  if (!(spinand->flags & SPINAND_HAS_CR_FLAG)) return 0;
  for (uint target = 0; target < spinand->base.memorg.ntargets; target++) {
    if (int error = spinand_select_target(spinand, target)) return error;
    if (int error = spinand_upd_cfg(spinand, kContinuousRead, 0)) return error;
  }
  return 0;
}

constexpr spinand_ecc_info kEcc = {micron_8_ecc_get_status, &micron_8_ooblayout};
constexpr spinand_op_lists kCommands = {kWideReads<2>, kQuadWrites, kQuadUpdates};
constexpr spinand_info micron_spinand_table[] = {
    {"MT29F2G01ABAGD", 0x24, 0, memory(2048, 128, 2048, 2), ecc_bits(8), kEcc, kCommands},
    {"MT29F2G01ABBGD", 0x25, 0, memory(2048, 128, 2048, 2), ecc_bits(8), kEcc, kCommands},
    {"MT29F1G01ABAFD", 0x14, 0, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommands},
    {"MT29F1G01ABAFD", 0x15, 0, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommands},
    {"MT29F4G01ADAGD", 0x36, 0, memory(2048, 128, 2048, 2, 2), ecc_bits(8), kEcc, kCommands, micron_select_target},
    {"MT29F4G01ABAFD", 0x34, SPINAND_HAS_CR_FLAG, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommands},
    {"MT29F4G01ABBFD", 0x35, SPINAND_HAS_CR_FLAG, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommands},
    {"MT29F8G01ADAFD", 0x46, SPINAND_HAS_CR_FLAG, memory(4096, 256, 2048, 1, 2), ecc_bits(8), kEcc, kCommands,
     micron_select_target},
    {"MT29F8G01ADBFD", 0x47, SPINAND_HAS_CR_FLAG, memory(4096, 256, 2048, 1, 2), ecc_bits(8), kEcc, kCommands,
     micron_select_target},
};

}  // namespace

constexpr spinand_manufacturer_ops micron_spinand_manuf_ops = {
    .detect = detect_by_table<micron_spinand_manufacturer, micron_spinand_table>, .init = micron_spinand_init};
constexpr spinand_manufacturer micron_spinand_manufacturer = {0x2c, "Micron", &micron_spinand_manuf_ops};

}  // namespace tarn
