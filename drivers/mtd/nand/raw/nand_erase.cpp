// Erases blocks of raw NAND flash, and finds and marks bad blocks.
#include "common/time/cyclic.h"
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt.h"
#include "drivers/mtd/nand/raw/nand_die.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kHoldsTable = 2;  // result of nand_block_checkbad(): reserved for the table of bad blocks

bool is_outside(const mtd_info *mtd, loff_t ofs) { return ofs < 0 || u64(ofs) >= mtd->size; }

int erase_blocks(nand_chip *chip, erase_info *instr, int allowbbt) {
  constexpr u8 kErasing = 2;
  mtd_info *mtd = &chip->mtd;
  const int pages_per_block = 1 << (chip->phys_erase_shift - chip->page_shift);
  DieCursor at{chip, instr->addr};
  if (int protection = nand_check_wp(mtd)) return protection < 0 ? protection : -EIO;
  instr->state = kErasing;
  for (u64 offset = instr->addr; offset < instr->addr + instr->len; offset += mtd->erasesize) {
    schedule();
    int bad = instr->scrub ? 0 : nand_block_checkbad(mtd, loff_t(offset), allowbbt);
    at.select();  // nand_block_checkbad() may have changed the selection
    if (chip->pagebuf >= at.device_page() && chip->pagebuf < at.device_page() + pages_per_block) chip->pagebuf = -1;
    if (bad || chip->erase(mtd, at.page())) {
      instr->fail_addr = offset;
      return bad < 0 ? bad : -EIO;  // if the check itself failed, the block may be good
    }
    at.advance(pages_per_block);
  }
  return 0;
}

}  // namespace

int nand_erase_nand(mtd_info *mtd, erase_info *instr, int allowbbt) {
  nand_chip *chip = mtd_to_nand(mtd);
  if ((instr->addr | instr->len) & (mtd->erasesize - 1)) return -EINVAL;
  if (instr->addr > mtd->size || instr->len > mtd->size - instr->addr) return -EINVAL;
  chip->state = FL_ERASING;
  int error = erase_blocks(chip, instr, allowbbt);
  instr->state = error ? MTD_ERASE_FAILED : MTD_ERASE_DONE;
  return error;
}

int nand_erase(mtd_info *mtd, erase_info *instr) { return nand_erase_nand(mtd, instr, 0); }

int nand_block_checkbad(mtd_info *mtd, loff_t ofs, int allowbbt) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (!(chip->options & (NAND_OPT_SKIP_BBT_SCAN | NAND_OPT_BBT_SCANNED))) {
    chip->options |= NAND_OPT_BBT_SCANNED;
    chip->scan_bbt(mtd);
  }
  if (chip->bbt) return nand_isbad_bbt(mtd, ofs, allowbbt);
  if (!allowbbt && nand_holds_unread_bbt(chip, ofs)) return kHoldsTable;
  chip->select_chip(mtd, int(ofs >> chip->chip_shift));
  return chip->block_bad(mtd, ofs);
}

int nand_block_isbad(mtd_info *mtd, loff_t ofs) {
  if (is_outside(mtd, ofs)) return -EINVAL;
  mtd_to_nand(mtd)->state = FL_READING;
  int bad = nand_block_checkbad(mtd, ofs, 0);
  nand_release_device(mtd);
  return bad;
}

int nand_block_isreserved(mtd_info *mtd, loff_t ofs) {
  if (is_outside(mtd, ofs)) return -EINVAL;
  return mtd_to_nand(mtd)->bbt ? nand_isreserved_bbt(mtd, ofs) : 0;
}

int nand_block_markbad(mtd_info *mtd, loff_t ofs) {
  nand_chip *chip = mtd_to_nand(mtd);
  ofs &= ~loff_t(mtd->erasesize - 1);  // the mark's position is relative to the start of the block
  int bad = nand_block_isbad(mtd, ofs);
  if (bad < 0) return bad;
  if (bad == kHoldsTable || (bad && nand_bbt_lasts(chip))) return 0;

  int error = 0;
  if (!(chip->bbt_options & NAND_BBT_OPT_NO_OOB_BBM)) {
    // The mark is easier to write to an erased page. If a worn block can't be erased, it is marked anyway.
    erase_info erase = {.mtd = mtd, .addr = u64(ofs), .len = mtd->erasesize};
    (void)nand_erase_nand(mtd, &erase, 0);
    chip->state = FL_WRITING;
    error = chip->block_markbad(mtd, ofs);
    // Worn blocks may report a failure although the mark was written.
    chip->select_chip(mtd, int(ofs >> chip->chip_shift));
    if (error && chip->block_bad(mtd, ofs) > 0) error = 0;
    nand_release_device(mtd);
  }
  int table_error = nand_markbad_bbt(mtd, ofs);
  if (!error) error = table_error;
  if (!error) mtd->ecc_stats.badblocks++;
  return error;
}

}  // namespace tarn
