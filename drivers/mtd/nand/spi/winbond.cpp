// Winbond's serial NAND chips.
#include "spinand_tables.h"

namespace tarn {
namespace {

constexpr u8 kBufferReadMode = 0x08;  // in the configuration register

// Four sections of 16 bytes: two bytes that only the first section uses, for the bad-block mark, six free bytes, and
// eight ECC bytes.
constexpr int kSections = 4;
constexpr u32 kSectionSize = 16, kFreePlace = 2, kEccPlace = 8;
constexpr mtd_ooblayout_ops w25m02gv_ooblayout = {
    [](mtd_info *, int section, mtd_oob_region *region) {
      if (section >= kSections) return -ERANGE;
      *region = {section * kSectionSize + kEccPlace, kSectionSize - kEccPlace};
      return 0;
    },
    [](mtd_info *, int section, mtd_oob_region *region) {
      if (section >= kSections) return -ERANGE;
      *region = {section * kSectionSize + kFreePlace, kEccPlace - kFreePlace};
      return 0;
    }};

int w25m02gv_select_target(spinand_device *spinand, uint target) {
  *spinand->scratchbuf = u8(target);
  spi_mem_op op = {.cmd = {.opcode = 0xc2},
                   .data = {.buswidth = 1, .dir = SPI_MEM_DATA_OUT, .nbytes = 1, .buf = {.out = spinand->scratchbuf}}};
  return spi_mem_exec_op(spinand->slave, &op);
}

// Without this mode, the chip continues with the next page and leaves out the spare area.
int winbond_spinand_init(spinand_device *spinand) {
  for (uint target = 0; target < spinand->base.memorg.ntargets; target++) {
    if (int error = spinand_select_target(spinand, target)) return error;
    if (int error = spinand_upd_cfg(spinand, kBufferReadMode, kBufferReadMode)) return error;
  }
  return 0;
}

constexpr spinand_ecc_info kEcc = {nullptr, &w25m02gv_ooblayout};
constexpr spinand_op_lists kCommands = {kWideReads<2>, kQuadWrites, kQuadUpdates};
constexpr spinand_info winbond_spinand_table[] = {
    {"W25M02GV", 0xab, 0, memory(2048, 64, 1024, 1, 2), ecc_bits(1), kEcc, kCommands, w25m02gv_select_target},
    {"W25N01GV", 0xaa, 0, memory(2048, 64, 1024), ecc_bits(1), kEcc, kCommands},
};

// These have the same device number as the W25N01GV. The byte after it tells them apart.
constexpr spinand_ecc_info kEccOfLarge = {tx58cxgxsxraix_ecc_get_status, &kUpperHalfIsEcc<2>};
constexpr spinand_info kOtherSizes[] = {
    {"W25N512GV", 0x20, 0, memory(2048, 64, 512), ecc_bits(1), kEcc, kCommands},
    {"W25N02KV", 0x22, 0, memory(2048, 128, 2048), ecc_bits(8), kEccOfLarge, kCommands},
    {"W25N04KV", 0x23, 0, memory(2048, 128, 4096, 2), ecc_bits(8), kEccOfLarge, kCommands},
};

int winbond_spinand_detect(spinand_device *spinand) {
  const u8 *id = spinand->id.data;
  if (id[1] == 0xef && id[2] == 0xaa && !spinand_match_and_init(spinand, kOtherSizes, std::size(kOtherSizes), id[3]))
    return 1;
  return detect_by_table<winbond_spinand_manufacturer, winbond_spinand_table>(spinand);
}

}  // namespace

constexpr spinand_manufacturer_ops winbond_spinand_manuf_ops = {.detect = winbond_spinand_detect,
                                                                .init = winbond_spinand_init};
constexpr spinand_manufacturer winbond_spinand_manufacturer = {0xef, "Winbond", &winbond_spinand_manuf_ops};

}  // namespace tarn
