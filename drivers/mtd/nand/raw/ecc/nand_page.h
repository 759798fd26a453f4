// How whole pages, parts of them and their spare areas move between memory and chip. nand_scan_tail picks the functions
// that suit the ECC.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

[[nodiscard]] int nand_read_page_raw(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_raw(nand_chip *chip, const u8 *buf, int oob_required, int page);

[[nodiscard]] int nand_read_page_swecc(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_swecc(nand_chip *chip, const u8 *buf, int oob_required, int page);

[[nodiscard]] int nand_read_page_hwecc(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_hwecc(nand_chip *chip, const u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_read_page_hwecc_oob_first(nand_chip *chip, u8 *buf, int oob_required, int page);

[[nodiscard]] int nand_read_subpage(nand_chip *chip, u32 data_offs, u32 readlen, u8 *buf, int page);
[[nodiscard]] int nand_write_subpage_hwecc(nand_chip *chip, u32 offset, u32 data_len, const u8 *buf, int oob_required,
                                           int page);

[[nodiscard]] int nand_read_oob_std(nand_chip *chip, int page);
[[nodiscard]] int nand_write_oob_std(nand_chip *chip, int page);

// With the ECC bytes of each step right behind its data.
[[nodiscard]] int nand_read_page_raw_syndrome(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_raw_syndrome(nand_chip *chip, const u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_read_page_syndrome(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_syndrome(nand_chip *chip, const u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_read_oob_syndrome(nand_chip *chip, int page);
[[nodiscard]] int nand_write_oob_syndrome(nand_chip *chip, int page);

// Counts what came of correcting one step: `result` bits or an error, which erased flash with a few wrong bits gives
// too. `most` is the largest number of bits so far.
struct EccStep {
  u8 *data, *spare;
  int spare_length;
};
void count_step(nand_chip *chip, int result, const EccStep &step, int *most);

}  // namespace tarn
