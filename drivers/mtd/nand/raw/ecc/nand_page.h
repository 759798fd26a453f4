// Functions that read and write whole pages, parts of pages, and spare areas. nand_scan_tail() chooses those that suit
// the ECC.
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

// For pages in which the ECC bytes of each step directly follow its data.
[[nodiscard]] int nand_read_page_raw_syndrome(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_raw_syndrome(nand_chip *chip, const u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_read_page_syndrome(nand_chip *chip, u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_write_page_syndrome(nand_chip *chip, const u8 *buf, int oob_required, int page);
[[nodiscard]] int nand_read_oob_syndrome(nand_chip *chip, int page);
[[nodiscard]] int nand_write_oob_syndrome(nand_chip *chip, int page);

struct EccStep {
  u8 *data, *spare;
  int spare_length;
};
// Adds the result of correcting one step to the statistics: the number of corrected bits, or an error. With
// NAND_ECC_OPT_ERASED_CHECK, -EBADMSG is ignored if the step is erased flash with a few flipped bits. `most` is the
// largest number of corrected bits so far.
void count_step(nand_chip *chip, int result, const EccStep &step, int *most);

}  // namespace tarn
