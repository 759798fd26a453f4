// Macronix' serial NAND chips.
#include "common/panic/bug.h"
#include "spinand_tables.h"

namespace tarn {
namespace {

// The ECC bytes are not in the spare area.
constexpr mtd_ooblayout_ops mx35lfxge4ab_ooblayout = {[](mtd_info *, int, mtd_oob_region *) { return -ERANGE; },
                                                      [](mtd_info *mtd, int section, mtd_oob_region *region) {
                                                        // There is one free section, and the error ends the
                                                        // caller's search. The first two bytes of the spare
                                                        // area are left out, so 64 spare bytes give 62 from
                                                        // byte 2 on.
                                                        if (section) return -ERANGE;
                                                        *region = {2, mtd->oobsize - 2};
                                                        return 0;
                                                      }};

// Asks the chip how many bits it corrected, with a separate command, because the status register
// tells just that there were some. The answer passes through `scratchbuf`, so it overwrites what
// the last access left there.
int read_ecc_status(spinand_device *spinand, u8 *status) {
  spi_mem_op op = {.cmd = {.opcode = 0x7c},
                   .dummy = {.nbytes = 1, .buswidth = 1},
                   .data = {.buswidth = 1, .dir = SPI_MEM_DATA_IN, .nbytes = 1, .buf = {.in = spinand->scratchbuf}}};
  if (int error = spi_mem_exec_op(spinand->slave, &op)) return error;
  *status = *spinand->scratchbuf;
  return 0;
}

int mx35lf1ge4ab_ecc_get_status(spinand_device *spinand, u8 status) {
  switch (spinand_ecc_status(status)) {
    case kEccNoBitflips: return 0;
    case kEccUncorrectable: return -EBADMSG;
    case kEccHasBitflips: break;
    default: return -EINVAL;
  }
  int strength = int(spinand->base.eccreq.strength);
  u8 corrected;
  // If the count can't be read, the full strength is reported, so the page counts as worn rather
  // than healthy.
  if (read_ecc_status(spinand, &corrected)) return strength;
  corrected &= 0xf;
  // The status says that bits were corrected, so 0 contradicts it, and more than the strength
  // couldn't have been corrected. With a strength of 4, 0x13 gives 3, but 0x07 gives a warning and
  // 4.
  return warn_on(!corrected || corrected > strength) ? strength : corrected;
}

constexpr spinand_ecc_info kEccWithCount = {mx35lf1ge4ab_ecc_get_status, &mx35lfxge4ab_ooblayout};
constexpr spinand_op_lists kCommands = {kReads, kQuadWrites, kQuadUpdates};
// The one chip that uses this has no function for its status.
constexpr spinand_ecc_info kEccPlain = {nullptr, &mx35lfxge4ab_ooblayout};
constexpr spinand_info macronix_spinand_table[] = {
    {"MX35LF1GE4AB", 0x12, SPINAND_HAS_QE_FLAG, memory(2048, 64, 1024), ecc_bits(4), kEccWithCount, kCommands},
    {"MX35LF2GE4AB", 0x22, SPINAND_HAS_QE_FLAG, memory(2048, 64, 2048, 2), ecc_bits(4), kEccPlain, kCommands},
    {"MX35UF4GE4AD", 0xb7, SPINAND_HAS_QE_FLAG, memory(4096, 256, 2048), ecc_bits(8), kEccWithCount, kCommands},
    {"MX35UF2GE4AD", 0xa6, SPINAND_HAS_QE_FLAG, memory(2048, 128, 2048), ecc_bits(8), kEccWithCount, kCommands},
    {"MX35UF2GE4AC", 0xa2, SPINAND_HAS_QE_FLAG, memory(2048, 64, 2048), ecc_bits(4), kEccWithCount, kCommands},
    {"MX35UF1GE4AD", 0x96, SPINAND_HAS_QE_FLAG, memory(2048, 128, 1024), ecc_bits(8), kEccWithCount, kCommands},
    {"MX35UF1GE4AC", 0x92, SPINAND_HAS_QE_FLAG, memory(2048, 64, 1024), ecc_bits(4), kEccWithCount, kCommands},
};

}  // namespace

constexpr spinand_manufacturer_ops macronix_spinand_manuf_ops = {
    .detect = detect_by_table<macronix_spinand_manufacturer, macronix_spinand_table>};
constexpr spinand_manufacturer macronix_spinand_manufacturer = {0xc2, "Macronix", &macronix_spinand_manuf_ops};

}  // namespace tarn
