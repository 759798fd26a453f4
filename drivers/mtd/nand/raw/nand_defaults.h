// The default functions for chips whose driver doesn't set its own.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

void nand_set_defaults(nand_chip *chip, u32 busw);

// Commands with their address cycles and waits, for pages up to 512 bytes and for larger ones.
void nand_command(mtd_info *mtd, uint command, int column, int page_addr);
void nand_command_lp(mtd_info *mtd, uint command, int column, int page_addr);
[[nodiscard]] int nand_wait(nand_chip *chip);

[[nodiscard]] int nand_onfi_set_features(nand_chip *chip, int addr, const u8 param[4]);
[[nodiscard]] int nand_onfi_get_features(nand_chip *chip, int addr, u8 param[4]);

[[nodiscard]] int nand_block_bad(mtd_info *mtd, loff_t ofs);
[[nodiscard]] int nand_default_block_markbad(mtd_info *mtd, loff_t ofs);
[[nodiscard]] int single_erase(mtd_info *mtd, int page);

[[nodiscard]] int nand_write_page(nand_chip *chip, u32 offset, int data_len, const u8 *buf, int oob_required, int page,
                                  int raw);

}  // namespace tarn
