// The table of bad blocks: two bits for each block in memory, on request also two copies on the flash.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

constexpr int kMaxDies = 4;  // chip selects of the controller

enum : u8 { BBT_ENTRY_GOOD = 0, BBT_ENTRY_WORN = 1, BBT_ENTRY_RESERVED = 2, BBT_ENTRY_FACTORY_BAD = 3 };

enum : u32 {  // nand_bbt_descr::options, beside NAND_BBT_OPT_SCAN_2ND_PAGE and NAND_BBT_OPT_NO_OOB
  NAND_BBT_OPT_BITS_MASK = 0xf,
  NAND_BBT_OPT_FROM_END = 0x10,
  NAND_BBT_OPT_ABS_PAGE = 0x20,
  NAND_BBT_OPT_PER_CHIP = 0x80,
  NAND_BBT_OPT_VERSION = 0x100,
  NAND_BBT_OPT_CREATE = 0x200,
  NAND_BBT_OPT_WRITE = 0x2000,
  NAND_BBT_OPT_SAVE_CONTENT = 0x4000,
  NAND_BBT_OPT_DYNAMIC = 0x80000000,
};

struct nand_bbt_descr {
  u32 options;
  int pages[kMaxDies];  // where the table begins on each die; -1: nowhere
  int offs, veroffs;    // of pattern and version, in the first page's spare area or data
  u8 version[kMaxDies];
  int len;
  int maxblocks;            // that may hold the table, and are kept for it
  int reserved_block_code;  // 0: none
  const u8 *pattern;
};

[[nodiscard]] int nand_default_bbt(mtd_info *mtd);
int nand_isbad_bbt(mtd_info *mtd, loff_t offs, int allowbbt);  // 1: bad, 2: holds a table
int nand_isreserved_bbt(mtd_info *mtd, loff_t offs);
// Without a table in memory, because those on the flash could not be read: they must outlast that.
bool nand_holds_unread_bbt(nand_chip *chip, loff_t offs);
// False: there may be a better one on the flash. What is not in that is good again when it can be read.
bool nand_bbt_lasts(const nand_chip *chip);
[[nodiscard]] int nand_markbad_bbt(mtd_info *mtd, loff_t offs);  // 0 as well when there is no table
[[nodiscard]] int nand_update_bbt(mtd_info *mtd, loff_t offs);

}  // namespace tarn
