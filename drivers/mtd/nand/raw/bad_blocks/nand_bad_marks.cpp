/*
 * Finds out whether a block carries bad block marks, and writes such marks. Both directions ask
 * marked_pages() for the one or two pages concerned, so a mark is looked for where it was written.
 * Reading sends commands straight to the chip, while writing goes through nand_write_oob().
 */
#include "drivers/mtd/nand/raw/bad_blocks/nand_bad_marks.h"

#include <bit>

#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"

namespace tarn {
namespace {

int read_mark(nand_chip *chip, int page, u8 *mark) {
  mtd_info *mtd = &chip->mtd;
  int place = chip->badblockpos;
  if (!(chip->options & NAND_OPT_BUS16)) {
    chip->cmdfunc(mtd, NAND_CMD_READOOB, place, page);
    *mark = chip->read_byte(mtd);
  } else {
    // The column must be even here: for a mark at byte 5, the word at 4 is read and its high byte
    // is taken.
    chip->cmdfunc(mtd, NAND_CMD_READOOB, place & ~1, page);
    u16 word = chip->read_word(mtd);
    *mark = u8(place & 1 ? word >> 8 : word);
  }
  u8 status;
  return nand_idle_status_op(chip, &status);
}

}  // namespace

MarkedPages marked_pages(const nand_chip *chip, u32 options, loff_t block) {
  int count = options & NAND_BBT_OPT_SCAN_2ND_PAGE ? 2 : 1;
  bool at_end = chip->bbt_options & NAND_BBT_OPT_SCAN_LAST_PAGE;
  // With 128 KiB blocks and 2 KiB pages, two marks at the end start at 131072 - 4096, which is
  // page 62.
  return {at_end ? block + chip->mtd.erasesize - count * chip->mtd.writesize : block, count};
}

int nand_block_bad(mtd_info *mtd, loff_t ofs) {
  nand_chip *chip = mtd_to_nand(mtd);
  auto [first, count] = marked_pages(chip, chip->bbt_options, ofs & ~loff_t(mtd->erasesize - 1));
  for (int i = 0; i < count; i++) {
    u8 mark;
    if (int error = read_mark(chip, (int(first >> chip->page_shift) + i) & chip->pagemask, &mark)) return error;
    // If `badblockbits` is 8, a single cleared bit makes the block bad. Lower values tolerate
    // flipped bits.
    if (std::popcount(mark) < chip->badblockbits) return 1;
  }
  return 0;
}

int nand_default_block_markbad(mtd_info *mtd, loff_t ofs) {
  nand_chip *chip = mtd_to_nand(mtd);
  u8 mark[2] = {};
  bool wide = chip->options & NAND_OPT_BUS16;
  auto [first, count] = marked_pages(chip, chip->bbt_options, ofs);
  int result = 0;
  for (int i = 0; i < count; i++) {
    mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB,
                       .ooblen = wide ? 2u : 1u,
                       .ooboffs = u32(wide ? chip->badblockpos & ~1 : chip->badblockpos),
                       .oobbuf = mark};
    // A failure on the first page doesn't keep the second from being marked.
    int error = nand_write_oob(mtd, first + i * loff_t(mtd->writesize), &ops);
    if (!result) result = error;
  }
  return result;
}

}  // namespace tarn
