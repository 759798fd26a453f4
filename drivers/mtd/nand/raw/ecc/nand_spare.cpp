// Copies between the spare area of a page and the caller's buffer.
#include "drivers/mtd/nand/raw/ecc/nand_spare.h"

#include <algorithm>
#include <cstring>

#include "common/panic/bug.h"

namespace tarn {
namespace {

// Calls `move` for each contiguous run of the requested bytes, with its address in `oob_poi` and its length.
template <class Move>
void visit_runs(const nand_chip *chip, const mtd_oob_ops *ops, size_t len, Move move) {
  bug_on(ops->mode > MTD_OPS_RAW);
  if (ops->mode != MTD_OPS_AUTO_OOB) return move(chip->oob_poi + ops->ooboffs, len);
  u32 skip = ops->ooboffs;
  for (const nand_oobfree &run : chip->ecc.layout->oobfree) {
    if (!run.length || !len) return;
    u32 skipped = std::min(skip, run.length);
    skip -= skipped;
    size_t count = std::min<size_t>(run.length - skipped, len);
    move(chip->oob_poi + run.offset + skipped, count);
    len -= count;
  }
}

}  // namespace

u8 *nand_transfer_oob(nand_chip *chip, u8 *oob, const mtd_oob_ops *ops, size_t len) {
  visit_runs(chip, ops, len, [&](const u8 *place, size_t count) {
    memcpy(oob, place, count);
    oob += count;
  });
  return oob;
}

u8 *nand_fill_oob(mtd_info *mtd, u8 *oob, size_t len, const mtd_oob_ops *ops) {
  nand_chip *chip = mtd_to_nand(mtd);
  memset(chip->oob_poi, 0xff, mtd->oobsize);
  visit_runs(chip, ops, len, [&](u8 *place, size_t count) {
    memcpy(place, oob, count);
    oob += count;
  });
  return oob;
}

}  // namespace tarn
