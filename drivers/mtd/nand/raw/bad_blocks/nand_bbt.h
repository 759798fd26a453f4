// The table of bad blocks: in memory, with two bits for each block, and optionally in two copies on the flash.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

constexpr int kMaxDies = 4;  // chip selects of the controller

enum : u8 { BBT_ENTRY_GOOD = 0, BBT_ENTRY_WORN = 1, BBT_ENTRY_RESERVED = 2, BBT_ENTRY_FACTORY_BAD = 3 };

enum : u32 {  // nand_bbt_descr::options, besides NAND_BBT_OPT_SCAN_2ND_PAGE and NAND_BBT_OPT_NO_OOB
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
  int pages[kMaxDies];  // first page of the table on each die; -1: none
  int offs, veroffs;    // positions of pattern and version in the first page's spare area or data
  u8 version[kMaxDies];
  int len;
  int maxblocks;            // number of blocks that are reserved for the table
  int reserved_block_code;  // entry of reserved blocks in the stored table; 0: none
  const u8 *pattern;
};

[[nodiscard]] int nand_default_bbt(mtd_info *mtd);
int nand_isbad_bbt(mtd_info *mtd, loff_t offs, int allowbbt);  // 1: bad, 2: reserved for the table
int nand_isreserved_bbt(mtd_info *mtd, loff_t offs);
// Returns true if the block may contain a copy of the table that couldn't be read, and so must not be erased. Only
// needed if there is no table in memory.
bool nand_holds_unread_bbt(nand_chip *chip, loff_t offs);
// Returns false if a copy on the flash couldn't be read. It may be newer, and will replace the table in memory once it
// can be read. Blocks that are bad only in memory would then be good again.
bool nand_bbt_is_complete(const nand_chip *chip);
[[nodiscard]] int nand_markbad_bbt(mtd_info *mtd, loff_t offs);  // also 0 if no table is kept on the flash
[[nodiscard]] int nand_update_bbt(mtd_info *mtd, loff_t offs);

}  // namespace tarn
