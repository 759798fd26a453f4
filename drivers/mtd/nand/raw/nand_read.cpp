// Reads raw NAND flash. Parts of pages are read through a buffer, which keeps the last page for later reads.
#include <algorithm>
#include <cstring>

#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/nand/raw/ecc/nand_spare.h"
#include "drivers/mtd/nand/raw/nand_die.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Reads data page by page, one Part at a time, or spare areas alone if the request has no data
// buffer. Both loops walk the pages with a DieCursor, which switches dies and deselects the chip
// at the end. read_page() repeats a page at other retry levels, and finish_read() checks after
// each attempt that the chip is idle. Uncorrectable data shows only as a change of the shared
// counter `ecc_stats.failed`, so it doesn't stop the request, while a negative result does.
struct Part {  // of a page
  u32 column, bytes;
  bool raw, with_spare;
};

// Returns `result`, the outcome of the read, or an error if the chip is still busy.
int finish_read(nand_chip *chip, int result) {
  if (chip->options & NAND_OPT_WAIT_AFTER_READ) {
    if (chip->dev_ready) nand_wait_ready(&chip->mtd);
    else udelay(chip->chip_delay);
  }
  u8 status;
  int error = nand_idle_status_op(chip, &status);
  // An error of the read itself takes precedence over that of the status check.
  return result < 0 || !error ? result : error;
}

int set_retry_level(nand_chip *chip, int level) {
  if (level >= chip->read_retries) return -EINVAL;
  return chip->setup_read_retry ? chip->setup_read_retry(&chip->mtd, level) : -EOPNOTSUPP;
}

// Returns the number of corrected bits, or an error.
int read_page_once(nand_chip *chip, int page, const Part &part, u8 *buf) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  // Length 0 sends the command without a transfer, which is left to the ECC function below.
  // Controllers with custom page access skip this command.
  if (!(ecc.options & NAND_ECC_OPT_CUSTOM_PAGE_ACCESS))
    if (int error = nand_read_page_op(chip, page, 0, nullptr, 0)) return error;
  bool partly = part.bytes < chip->mtd.writesize && chip->options & NAND_OPT_SUBPAGE_READ && !part.with_spare;
  int result = part.raw ? ecc.read_page_raw(chip, buf, part.with_spare, page)
               : partly ? ecc.read_subpage(chip, part.column, part.bytes, buf, page)
                        : ecc.read_page(chip, buf, part.with_spare, page);
  return finish_read(chip, result);
}

// If a page can't be corrected, tries the chip's other read-retry levels. Sets `lost` if none of them helps.
int read_page(nand_chip *chip, int page, const Part &part, u8 *buf, bool *lost) {
  // A reference, so that restoring it in the loop changes the device's statistics.
  u32 &failed = chip->mtd.ecc_stats.failed;
  const u32 failed_before = failed;
  int level = 0;
  int result = read_page_once(chip, page, part, buf);
  // With `read_retries` 4, levels 1, 2 and 3 are tried after level 0; with 0 or 1 there is no
  // retry.
  while (result >= 0 && failed != failed_before && level + 1 < chip->read_retries) {
    if (int error = set_retry_level(chip, ++level); error < 0) return error;
    // Forgets the failed attempt, so a page that a later level can read isn't counted as lost.
    failed = failed_before;
    result = read_page_once(chip, page, part, buf);
  }
  *lost = failed != failed_before;
  // Later reads start from level 0 again.
  if (level)
    if (int error = set_retry_level(chip, 0); error < 0) return error;
  return result;
}

int nand_do_read_ops(mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
  nand_chip *chip = mtd_to_nand(mtd);
  u8 *buf = ops->datbuf, *oob = ops->oobbuf, *const page_buffer = chip->buffers->databuf;
  size_t left = ops->len, oob_left = ops->ooblen;
  const u32 oob_per_page = spare_per_page(mtd, ops);
  u32 column = from & (mtd->writesize - 1);
  int most_bitflips = 0, error = 0;
  bool any_lost = false;

  for (DieCursor at{chip, u64(from)}; left; at.advance()) {
    schedule();
    // With 2 KiB pages, reading 3192 bytes from 5000 starts in page 2 at column 904. The first
    // part has 1144 bytes and goes through the buffer; the second is the whole of page 3 and, if
    // aligned, goes straight to the caller.
    const Part part = {.column = column,
                       .bytes = u32(std::min<size_t>(mtd->writesize - column, left)),
                       .raw = ops->mode == MTD_OPS_RAW,
                       .with_spare = oob != nullptr};
    bool unaligned = chip->options & NAND_OPT_BOUNCE_BUFFER && ulong(buf) % chip->buf_align;
    bool through_buffer = part.bytes < mtd->writesize || unaligned;

    if (at.device_page() == chip->pagebuf && !oob && !part.raw) {
      memcpy(buf, page_buffer + column, part.bytes);
      // Reports the bit flips of the original read again, so a cached page doesn't look better
      // than it is.
      most_bitflips = std::max(most_bitflips, int(chip->pagebuf_bitflips));
    } else {
      bool lost = false;
      // The buffer is about to be overwritten. If the read fails, `pagebuf` must not name a page
      // that is no longer there.
      if (through_buffer) chip->pagebuf = -1;
      int result = read_page(chip, at.page(), part, through_buffer ? page_buffer : buf, &lost);
      if (result < 0) {
        error = result;
        break;
      }
      any_lost |= lost;
      most_bitflips = std::max(most_bitflips, result);
      if (through_buffer) {
        // Only a complete, corrected page is kept. With subpage reads the buffer may hold just a
        // part, and a lost page has to be read again so that its loss is reported again.
        if (!(chip->options & NAND_OPT_SUBPAGE_READ) && !oob && !lost && !part.raw) {
          chip->pagebuf = at.device_page();
          chip->pagebuf_bitflips = u32(result);
        }
        memcpy(buf, page_buffer + column, part.bytes);
      }
      if (oob) {
        size_t count = std::min<size_t>(oob_left, oob_per_page);
        oob = nand_transfer_oob(chip, oob, ops, count);
        oob_left -= count;
      }
    }
    buf += part.bytes;
    left -= part.bytes;
    column = 0;
  }
  // After an error this counts only the pages before the failed one. Lost pages are included, as
  // their data was copied too.
  ops->retlen = ops->len - left;
  if (oob) ops->oobretlen = ops->ooblen - oob_left;
  // An error that stopped the loop outranks a lost page, and that outranks the highest number of
  // bit flips in a page.
  return error ? error : any_lost ? -EBADMSG : most_bitflips;
}

int nand_do_read_oob(mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
  nand_chip *chip = mtd_to_nand(mtd);
  const u32 per_page = spare_per_page(mtd, ops);
  if (from < 0 || u64(from) >= mtd->size || !per_page) return -EINVAL;
  // Limits the request to the pages up to the end of the device: from the second-last page with 64
  // bytes per page, at most 128.
  u64 pages = (mtd->size >> chip->page_shift) - (u64(from) >> chip->page_shift);
  if (ops->ooblen > pages * per_page) return -EINVAL;

  // The results of the single pages aren't summed up; comparing the counters at the end shows what
  // happened in all of them.
  const mtd_ecc_stats before = mtd->ecc_stats;
  size_t left = ops->ooblen;
  u8 *oob = ops->oobbuf;
  int error = 0;
  for (DieCursor at{chip, u64(from)}; left; at.advance()) {
    schedule();
    error = (ops->mode == MTD_OPS_RAW ? chip->ecc.read_oob_raw : chip->ecc.read_oob)(chip, at.page());
    error = finish_read(chip, error);
    if (error < 0) break;
    size_t count = std::min<size_t>(left, per_page);
    oob = nand_transfer_oob(chip, oob, ops, count);
    left -= count;
  }
  ops->oobretlen = ops->ooblen - left;
  if (error < 0) return error;
  if (mtd->ecc_stats.failed != before.failed) return -EBADMSG;
  return mtd->ecc_stats.corrected != before.corrected ? -EUCLEAN : 0;
}

}  // namespace

int nand_read_oob(mtd_info *mtd, loff_t from, mtd_oob_ops *ops) {
  ops->retlen = 0;
  // `from` is checked against the size first, so the subtraction can't wrap.
  if (ops->datbuf && (from < 0 || u64(from) > mtd->size || ops->len > mtd->size - u64(from))) return -EINVAL;
  mtd_to_nand(mtd)->state = FL_READING;
  if (ops->mode > MTD_OPS_RAW) return -ENOTSUPP;
  return ops->datbuf ? nand_do_read_ops(mtd, from, ops) : nand_do_read_oob(mtd, from, ops);
}

}  // namespace tarn
