// Programs raw NAND flash. Writing a part of a page leaves the rest of it unchanged.
#include <algorithm>
#include <cstring>

#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/nand/raw/ecc/nand_spare.h"
#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "drivers/mtd/nand/raw/nand_die.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Drops the cached page if the range overlaps it, as its copy would be outdated. With pages of
// 2048 bytes, page 3 covers 6144 to 8191: a write from 8000 drops it, one from 8192 doesn't.
void forget_cached_page(nand_chip *chip, u64 from, u64 len) {
  u64 cached = u64(chip->pagebuf) << chip->page_shift;
  if (chip->pagebuf >= 0 && cached + chip->mtd.writesize > from && cached < from + len) chip->pagebuf = -1;
}

int nand_do_write_ops(mtd_info *mtd, loff_t to, mtd_oob_ops *ops) {
  nand_chip *chip = mtd_to_nand(mtd);
  ops->retlen = 0;
  if (!ops->len) return 0;
  // Only the start must be aligned. An end within a page is padded with 0xff below.
  if (to & (chip->subpagesize - 1)) return -EINVAL;
  const u32 oob_per_page = spare_per_page(mtd, ops);
  // With an offset into the spare area, the bytes must all fit into one page.
  if (ops->oobbuf && ops->ooboffs && ops->ooblen > oob_per_page) return -EINVAL;

  DieCursor at{chip, u64(to)};
  if (int protection = nand_check_wp(mtd)) return protection < 0 ? protection : -EIO;
  forget_cached_page(chip, u64(to), ops->len);

  u8 *buf = ops->datbuf, *oob = ops->oobbuf, *const page_buffer = chip->buffers->databuf;
  size_t left = ops->len, oob_left = ops->ooblen;
  // Is nonzero at most for the first page, since each later one starts at its beginning.
  u32 column = to & (mtd->writesize - 1);
  int error = 0;
  for (; left; at.advance()) {
    schedule();
    u32 bytes = u32(std::min<size_t>(mtd->writesize - column, left));
    bool unaligned = chip->options & NAND_OPT_BOUNCE_BUFFER && ulong(buf) % chip->buf_align;
    const u8 *data = buf;
    if (bytes < mtd->writesize || unaligned) {
      // The bounce buffer is also where a cached page lives, so that page is lost now, whichever
      // one it was.
      chip->pagebuf = -1;
      // Programming can turn bits to 0 but not back to 1, so bytes of 0xff leave the flash as it
      // is.
      memset(page_buffer, 0xff, mtd->writesize);
      memcpy(page_buffer + column, buf, bytes);
      data = page_buffer;
    }
    size_t count = oob ? std::min<size_t>(oob_left, oob_per_page) : 0;
    // Without spare data from the caller, the buffer is cleared to 0xff, so that bytes of an
    // earlier page aren't programmed.
    if (oob) oob = nand_fill_oob(mtd, oob, count, ops);
    else memset(chip->oob_poi, 0xff, mtd->oobsize);

    error = chip->write_page(chip, column, int(bytes), data, oob != nullptr, at.page(), ops->mode == MTD_OPS_RAW);
    // Leaves before `left` is reduced, so `retlen` doesn't include the failed page.
    if (error) break;
    oob_left -= count;
    buf += bytes;
    left -= bytes;
    column = 0;
  }
  ops->retlen = ops->len - left;
  if (oob) ops->oobretlen = ops->ooblen;
  return error;
}

int nand_do_write_oob(mtd_info *mtd, loff_t to, mtd_oob_ops *ops) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (to < 0 || u64(to) >= mtd->size || !ops->ooblen || ops->ooblen > spare_per_page(mtd, ops)) return -EINVAL;
  // Every write of only the spare area begins with a reset of the chip.
  if (int error = nand_reset(chip, int(to >> chip->chip_shift))) return error;
  DieCursor at{chip, u64(to)};
  if (int protection = nand_check_wp(mtd)) return protection < 0 ? protection : -EROFS;
  // One byte is enough to hit the cached page, because this function writes to a single page.
  forget_cached_page(chip, u64(to), 1);
  nand_fill_oob(mtd, ops->oobbuf, ops->ooblen, ops);
  int error = (ops->mode == MTD_OPS_RAW ? chip->ecc.write_oob_raw : chip->ecc.write_oob)(chip, at.page());
  if (!error) ops->oobretlen = ops->ooblen;
  return error;
}

bool is_ready(nand_chip *chip) {
  if (chip->dev_ready) return chip->dev_ready(&chip->mtd);
  u8 status;
  // A failed read counts as ready, which ends the waiting in `panic_nand_write` and keeps the
  // unset status from being used.
  return nand_read_data_op(chip, &status, 1, true) || status & NAND_STATUS_READY;
}

}  // namespace

// Returns 1 if the chip is protected, 0 if it can be written, and a negative error if the status
// can't be read. The status bit is set when writing is allowed, hence the negation.
int nand_check_wp(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (chip->options & NAND_OPT_NO_WP_CHECK) return 0;
  u8 status;
  if (int error = nand_idle_status_op(chip, &status)) return error;
  return !(status & NAND_STATUS_WP);
}

int nand_write_page(nand_chip *chip, u32 offset, int data_len, const u8 *buf, int oob_required, int page, int raw) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  bool partly = !(chip->options & NAND_OPT_NO_SUBPAGE_WRITE) && ecc.write_subpage &&
                (offset || u32(data_len) < chip->mtd.writesize);
  bool custom = ecc.options & NAND_ECC_OPT_CUSTOM_PAGE_ACCESS;
  if (!custom)
    if (int error = nand_prog_page_begin_op(chip, page, 0, nullptr, 0)) return error;
  // Raw writes come first, even for a part of a page: they send the whole buffer, which the caller
  // has padded with 0xff. With custom access, the function called here also has to start and
  // finish the programming.
  int error = raw      ? ecc.write_page_raw(chip, buf, oob_required, page)
              : partly ? ecc.write_subpage(chip, offset, data_len, buf, oob_required, page)
                       : ecc.write_page(chip, buf, oob_required, page);
  if (error < 0) return error;
  return custom ? 0 : nand_prog_page_end_op(chip);
}

int nand_write_oob(mtd_info *mtd, loff_t to, mtd_oob_ops *ops) {
  ops->retlen = 0;
  // The subtraction can't wrap, because `to` is known to be at most the size by then. Writes of
  // just the spare area are checked in `nand_do_write_oob`.
  if (ops->datbuf && (to < 0 || u64(to) > mtd->size || ops->len > mtd->size - u64(to))) return -EINVAL;
  mtd_to_nand(mtd)->state = FL_WRITING;
  if (ops->mode > MTD_OPS_RAW) return -ENOTSUPP;
  return ops->datbuf ? nand_do_write_ops(mtd, to, ops) : nand_do_write_oob(mtd, to, ops);
}

int panic_nand_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf) {
  nand_chip *chip = mtd_to_nand(mtd);
  // Waits at most about 400 ms for an operation in progress, then writes anyway.
  for (int milliseconds = 0; milliseconds < 400 && !is_ready(chip); milliseconds++) mdelay(1);
  // Takes the controller without waiting for its current user, who may never run again after a
  // panic.
  chip->controller->active = chip;
  mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB, .len = len, .datbuf = const_cast<u8 *>(buf)};
  int error = nand_write_oob(mtd, to, &ops);
  *retlen = ops.retlen;
  return error;
}

void nand_sync(mtd_info *mtd) {
  mtd_to_nand(mtd)->state = FL_SYNCING;
  nand_release_device(mtd);
}

}  // namespace tarn
