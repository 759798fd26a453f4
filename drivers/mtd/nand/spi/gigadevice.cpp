// GigaDevice's serial NAND chips.
#include "spinand_tables.h"

namespace tarn {
namespace {

// Supplies the table by which the serial NAND core recognises two chips, and the functions that
// turn their ECC status into a number of corrected bits. The chips have the same memory but
// different strengths and status codes, so each has its own function. For one of the status
// values, both functions read a further register to get the count.
constexpr u8 kFurtherStatus = 0xf0;

// The free area overlaps the second byte of the bad-block marker, but operating systems use the same layout.
constexpr const mtd_ooblayout_ops &gd5fxgqxxexxg_ooblayout = kUpperHalfIsEcc<1>;

// The number of corrected bits is in a second register.
int corrected_bits(spinand_device *spinand, int fewest) {
  u8 status;
  if (int error = spinand_read_reg_op(spinand, kFurtherStatus, &status)) return error;
  // The field has two bits and so adds 0 to 3: the result is 4 to 7 for the Q4 chip and 1 to 4 for
  // the Q5 chip.
  return fewest + spinand_ecc_status(status);
}

int gd5fxgq4xexxg_ecc_get_status(spinand_device *spinand, u8 status) {
  switch (spinand_ecc_status(status)) {
    case kEccNoBitflips: return 0;
    case kEccHasBitflips: return corrected_bits(spinand, 4);
    case kEccUncorrectable: return -EBADMSG;
    // The value that is left means 8 bits, the chip's full strength and one more than
    // `corrected_bits` can return.
    default: return 8;
  }
}

int gd5fxgq5xexxg_ecc_get_status(spinand_device *spinand, u8 status) {
  switch (spinand_ecc_status(status)) {
    case kEccNoBitflips: return 0;
    case kEccHasBitflips: return corrected_bits(spinand, 1);
    case kEccUncorrectable: return -EBADMSG;
    // The full strength of 4 bits is already covered by `corrected_bits`.
    default: return -EINVAL;
  }
}

constexpr spinand_ecc_info kEccQ4 = {gd5fxgq4xexxg_ecc_get_status, &gd5fxgqxxexxg_ooblayout};
constexpr spinand_op_lists kCommandsQ4 = {kWideReads<1>, kQuadWrites, kQuadUpdates};
constexpr spinand_ecc_info kEccQ5 = {gd5fxgq5xexxg_ecc_get_status, &gd5fxgqxxexxg_ooblayout};
constexpr spinand_op_lists kCommandsQ5 = {kWideReads<2>, kQuadWrites, kQuadUpdates};
constexpr spinand_info gigadevice_spinand_table[] = {
    {"GD5F1GQ4UExxG", 0xd1, SPINAND_HAS_QE_FLAG, memory(2048, 128, 1024), ecc_bits(8), kEccQ4, kCommandsQ4},
    {"GD5F1GQ5UExxG", 0x51, SPINAND_HAS_QE_FLAG, memory(2048, 128, 1024), ecc_bits(4), kEccQ5, kCommandsQ5},
};

}  // namespace

constexpr spinand_manufacturer_ops gigadevice_spinand_manuf_ops = {
    .detect = detect_by_table<gigadevice_spinand_manufacturer, gigadevice_spinand_table>};
constexpr spinand_manufacturer gigadevice_spinand_manufacturer = {0xc8, "GigaDevice", &gigadevice_spinand_manuf_ops};

}  // namespace tarn
