// Toshiba's serial NAND chips.
#include "common/panic/bug.h"
#include "spinand_tables.h"

namespace tarn {

// Describes Toshiba's chips to the common serial NAND code and finds out how many bits their ECC
// corrected. Detection compares the maker's byte, then looks up the device's byte in the table,
// whose entry supplies the geometry, the ECC data and the commands. Later, each page read with ECC
// passes its status to the function here, which asks the chip for the number only if bits were
// corrected.
int tx58cxgxsxraix_ecc_get_status(spinand_device *spinand, u8 status) {
  constexpr u8 kMostBitflips = 0x30;  // register; the number is in its upper half
  switch (spinand_ecc_status(status)) {
    case kEccNoBitflips: return 0;
    case kEccUncorrectable: return -EBADMSG;
    // The value 3 also means corrected bits here, whereas the usual decoding rejects it.
    default: break;
  }
  int strength = int(spinand->base.eccreq.strength);
  u8 corrected;
  // If the register can't be read, the worst correctable case is reported, and the page read still
  // succeeds.
  if (spinand_read_reg_op(spinand, kMostBitflips, &corrected)) return strength;
  corrected >>= 4;
  // A register value of 0x50 gives 5. Zero would contradict the status, and more than `strength`
  // can't be corrected, so both count as the worst case.
  return warn_on(!corrected || corrected > strength) ? strength : corrected;
}

namespace {

// With 128 spare bytes, 2 to 63 are free and 64 to 127 hold the ECC. The first two are left out
// because they hold the bad-block marker.
constexpr const mtd_ooblayout_ops &tx58cxgxsxraix_ooblayout = kUpperHalfIsEcc<2>;

constexpr spinand_ecc_info kEcc = {tx58cxgxsxraix_ecc_get_status, &tx58cxgxsxraix_ooblayout};
constexpr spinand_op_lists kCommandsG = {kReads, kSingleWrites, kSingleUpdates};
// Data is written on four lines if the controller can do it, otherwise on one.
constexpr spinand_op_lists kCommandsJ = {kReads, kQuadWrites, kQuadUpdates};
constexpr spinand_info toshiba_spinand_table[] = {
    {"TC58CVG0S3HRAIG", 0xc2, 0, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CVG1S3HRAIG", 0xcb, 0, memory(2048, 128, 2048), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CVG2S0HRAIG", 0xcd, 0, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CYG0S3HRAIG", 0xb2, 0, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CYG1S3HRAIG", 0xbb, 0, memory(2048, 128, 2048), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CYG2S0HRAIG", 0xbd, 0, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommandsG},
    {"TC58CVG0S3HRAIJ", 0xe2, SPINAND_HAS_QE_FLAG, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommandsJ},
    {"TC58CVG1S3HRAIJ", 0xeb, SPINAND_HAS_QE_FLAG, memory(2048, 128, 2048), ecc_bits(8), kEcc, kCommandsJ},
    {"TC58CVG2S0HRAIJ", 0xed, SPINAND_HAS_QE_FLAG, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommandsJ},
    {"TH58CVG3S0HRAIJ", 0xe4, SPINAND_HAS_QE_FLAG, memory(4096, 256, 4096), ecc_bits(8), kEcc, kCommandsJ},
    {"TC58CYG0S3HRAIJ", 0xd2, SPINAND_HAS_QE_FLAG, memory(2048, 128, 1024), ecc_bits(8), kEcc, kCommandsJ},
    {"TC58CYG1S3HRAIJ", 0xdb, SPINAND_HAS_QE_FLAG, memory(2048, 128, 2048), ecc_bits(8), kEcc, kCommandsJ},
    {"TC58CYG2S0HRAIJ", 0xdd, SPINAND_HAS_QE_FLAG, memory(4096, 256, 2048), ecc_bits(8), kEcc, kCommandsJ},
    {"TH58CYG3S0HRAIJ", 0xd4, SPINAND_HAS_QE_FLAG, memory(4096, 256, 4096), ecc_bits(8), kEcc, kCommandsJ},
};

}  // namespace

constexpr spinand_manufacturer_ops toshiba_spinand_manuf_ops = {
    .detect = detect_by_table<toshiba_spinand_manufacturer, toshiba_spinand_table>};
constexpr spinand_manufacturer toshiba_spinand_manufacturer = {0x98, "Toshiba", &toshiba_spinand_manuf_ops};

}  // namespace tarn
