// The operations of a raw NAND chip as a flash memory.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

[[nodiscard]] int nand_read_oob(mtd_info *mtd, loff_t from, mtd_oob_ops *ops);
[[nodiscard]] int nand_write_oob(mtd_info *mtd, loff_t to, mtd_oob_ops *ops);
[[nodiscard]] int panic_nand_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf);
[[nodiscard]] int nand_erase(mtd_info *mtd, erase_info *instr);
void nand_sync(mtd_info *mtd);
int nand_block_isreserved(mtd_info *mtd, loff_t ofs);
int nand_block_isbad(mtd_info *mtd, loff_t ofs);
[[nodiscard]] int nand_block_markbad(mtd_info *mtd, loff_t ofs);

}  // namespace tarn
