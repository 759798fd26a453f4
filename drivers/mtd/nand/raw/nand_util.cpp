// Erases, reads and writes ranges of flash that may contain bad blocks, for commands.
#include "drivers/mtd/nand/raw/nand_util.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/nand/raw/nand_chip.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The next check for a bad block builds a new table.
void forget_bad_block_table(mtd_info *mtd) {
  // Another handler means that the device may not be a raw NAND chip, and then `mtd_to_nand` must
  // not be used on it.
  if (mtd->_block_isbad != nand_block_isbad) return;
  nand_chip *chip = mtd_to_nand(mtd);
  free(chip->bbt);
  // The pointer, the state and the option must change together, or a later check would take the
  // freed table for a valid one.
  chip->bbt = nullptr;
  chip->bbt_state = BbtState::NONE;
  chip->options &= ~NAND_OPT_BBT_SCANNED;
}

// The automatic mode spreads the eight bytes over the free runs of the layout, so the caller first
// checks that `oobavail` is at least 8. Without a data buffer, just the spare area is written.
int write_clean_marker(mtd_info *mtd, u64 block) {
  u8 marker[8] = {0x85, 0x19, 0x03, 0x20, 0x08};
  mtd_oob_ops ops = {.mode = MTD_OPS_AUTO_OOB, .ooblen = sizeof marker, .oobbuf = marker};
  return mtd_write_oob(mtd, loff_t(block), &ops);
}

// Is never 0: at the start of a block it is the whole block, so the loops that step by it always
// advance. With blocks of 0x20000 bytes, offset 0x21000 gives 0x1f000.
u64 rest_of_block(const mtd_info *mtd, u64 offset) { return mtd->erasesize - mtd_mod_by_eb(offset, mtd); }

struct Span {
  u64 used;  // bytes of flash, including bad blocks
  bool has_bad_blocks;
};

// Finds out how much flash `length` bytes need if bad blocks are skipped. Returns -EINVAL if that goes past the end.
int find_span(mtd_info *mtd, u64 offset, size_t length, Span *span) {
  *span = {};
  // A bad block adds all of its rest to `used`, but the last good one only what is still needed.
  // With blocks of 0x20000 bytes, a length of 0x30000 from offset 0 and a bad second block, `used`
  // is 0x20000 + 0x20000 + 0x10000 = 0x50000.
  for (u64 good = 0; good < length;) {
    if (offset >= mtd->size) return -EINVAL;
    u64 piece = rest_of_block(mtd, offset);
    int bad = mtd_block_isbad(mtd, loff_t(offset - mtd_mod_by_eb(offset, mtd)));
    if (bad < 0) return bad;
    if (bad) {
      span->has_bad_blocks = true;
    } else {
      piece = std::min(piece, length - good);
      good += piece;
    }
    span->used += piece;
    offset += piece;
  }
  return 0;
}

struct Words {
  const char *verb;
  const char *preposition;
  const char *skips;
};
constexpr Words kRead = {"read", "from", "Skipping"}, kWrite = {"write", "to", "Skip"};

int report_failure(const Words &words, u64 offset, int error) {
  printf("NAND %s %s offset %llx failed %d\n", words.verb, words.preposition, offset, error);
  return error;
}

// Is for requests that fail before any data has moved, hence the length of 0.
int refuse(size_t *length, Format<const char *> format, const Words &words, int error) {
  printf(runtime_format(format.text), words.verb);
  *length = 0;
  return error;
}

// `move` transfers a piece that has no bad block in it.
template <class Move>
int transfer(mtd_info *mtd, u64 offset, size_t *length, size_t *actual, loff_t lim, const Words &words, bool blockwise,
             Move move) {
  if (actual) *actual = 0;
  if (mtd_mod_by_ws(offset, mtd)) return refuse(length, "Attempt to %s non page-aligned data\n", words, -EINVAL);
  Span span;
  if (int error = find_span(mtd, offset, *length, &span)) {
    if (error == -EINVAL) return refuse(length, "Attempt to %s outside the flash area\n", words, error);
    *length = 0;
    return report_failure(words, offset, error);
  }
  // Is set before the limit is checked, so that a caller who gets -EFBIG still learns how much
  // flash the data would need.
  if (actual) *actual = span.used;
  if (span.used > u64(lim)) return refuse(length, "Size of %s exceeds partition or device limit\n", words, -EFBIG);

  // Without bad blocks, a single call moves everything and the blocks needn't be checked again.
  // Blockwise writing always goes through the loop block by block.
  const bool whole = !span.has_bad_blocks && !blockwise;
  size_t done = 0;
  while (done < *length) {
    schedule();
    u64 room = rest_of_block(mtd, offset), block = offset - mtd_mod_by_eb(offset, mtd);
    int bad = whole ? 0 : mtd_block_isbad(mtd, loff_t(block));
    if (bad > 0) {
      printf("%s bad block 0x%08llx\n", words.skips, block);
      // Moves on in flash but not in the buffer, so the data continues in the next good block.
      offset += room;
      continue;
    }
    size_t piece = whole ? *length : std::min<u64>(room, *length - done);
    // A failed check for a bad block ends the transfer like a failed move. The length then counts
    // finished pieces only, so it is 0 if the single large piece fails.
    if (int error = bad ? bad : move(offset, done, piece)) {
      *length = done;
      return report_failure(words, offset, error);
    }
    offset += piece;
    done += piece;
  }
  return 0;
}

}  // namespace

int nand_erase_opts(mtd_info *mtd, const nand_erase_options_t *opts) {
  if (mtd_mod_by_eb(u64(opts->offset), mtd)) {
    puts("Attempt to erase non block-aligned data\n");
    return -1;
  }
  // Rounds up to whole blocks: with blocks of 0x20000 bytes, a length of 0x20001 erases two.
  const u64 blocks = mtd_div_by_eb(u64(opts->length) + mtd->erasesize - 1, mtd);
  const bool marks = opts->jffs2 && mtd->oobavail >= 8;
  // Scrubbing may erase marks of bad blocks, after which the table in memory would no longer match
  // the flash.
  if (opts->scrub) forget_bad_block_table(mtd);

  u64 counted = 0;
  // No percentage has this value, so the first erased block always prints its progress.
  u32 last_percent = ~0u;
  bool any_failed = false, any_erased = false;
  // Bad blocks advance the address, but with `spread` they don't count. For three blocks of which
  // the second is bad, blocks 0 and 2 are erased without `spread`, and 0, 2 and 3 with it.
  for (u64 block = u64(opts->offset); counted < blocks; block += mtd->erasesize) {
    schedule();
    if (opts->lim && block >= u64(opts->offset + opts->lim)) {
      puts("Size of erase exceeds limit\n");
      return -EFBIG;
    }
    int bad = opts->scrub ? 0 : mtd_block_isbad(mtd, loff_t(block));
    if (bad < 0) {
      printf("\n%s: MTD get bad block failed: %d\n", mtd->name, bad);
      return -1;
    }
    if (bad) {
      if (!opts->quiet)
        printf("\rSkipping %s at  0x%08llx                                          \n",
               bad == 1 ? "bad block" : "bbt reserved", block);
      if (!opts->spread) counted++;
      continue;
    }

    // Counts before erasing, so a block that fails isn't replaced by a further one, even with
    // `spread`.
    counted++;
    erase_info erase = {.mtd = mtd, .addr = block, .len = mtd->erasesize, .scrub = opts->scrub};
    if (int error = mtd_erase(mtd, &erase)) {
      printf("\n%s: MTD Erase failure: %d\n", mtd->name, error);
      any_failed = true;
      if (error == -EINVAL) return -1;  // past the end
      continue;
    }
    if (marks) {
      if (int error = write_clean_marker(mtd, block)) {
        printf("\n%s: MTD writeoob failure: %d\n", mtd->name, error);
        any_failed = true;
        continue;
      }
    }
    any_erased = true;
    u32 percent = u32(counted * 100 / blocks);
    if (opts->quiet || percent == last_percent) continue;
    last_percent = percent;
    printf("\rErasing at 0x%llx -- %3d%% complete.", block, percent);
    if (opts->jffs2) printf(" Cleanmarker written at 0x%llx.", block);
  }
  if (!opts->quiet) puts("\n");
  // Single blocks may be worn, but if no block can be erased, there is another problem.
  return any_failed && !any_erased ? -EIO : 0;
}

int nand_read_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim, u8 *buffer) {
  return transfer(mtd, u64(offset), length, actual, lim, kRead, false, [&](u64 from, size_t done, size_t size) {
    size_t moved;
    int error = mtd_read(mtd, loff_t(from), size, &moved, buffer + done);
    // -EUCLEAN means that bits were wrong but have been corrected, so the data is good and the
    // transfer goes on.
    return error == -EUCLEAN ? 0 : error;
  });
}

int nand_write_skip_bad(mtd_info *mtd, loff_t offset, size_t *length, size_t *actual, loff_t lim, const u8 *buffer,
                        int flags) {
  bool blockwise = flags & NAND_WR_FLAG_BLOCKWISE;
  return transfer(mtd, u64(offset), length, actual, lim, kWrite, blockwise, [&](u64 to, size_t done, size_t size) {
    size_t moved;
    int error = mtd_write(mtd, loff_t(to), size, &moved, buffer + done);
    // Runs inside the transfer, so a piece that reads back differently stops it and isn't included
    // in the reported length.
    if (!error && flags & NAND_WR_FLAG_VERIFY) error = nand_verify(mtd, loff_t(to), size, buffer + done);
    return error;
  });
}

// Compares page by page, so one page of memory is enough for any length. Corrected bit errors are
// accepted, while other read errors and differences both give -EIO.
int nand_verify(mtd_info *mtd, loff_t ofs, size_t len, const u8 *buf) {
  HeapPtr<u8> page = dma_buffer(mtd->writesize);
  if (!page) return -ENOMEM;
  for (size_t done = 0; done < len; done += mtd->writesize) {
    size_t size = std::min<size_t>(mtd->writesize, len - done), moved;
    int error = mtd_read(mtd, ofs + loff_t(done), size, &moved, page.get());
    if ((error && error != -EUCLEAN) || memcmp(page.get(), buf + done, size)) return -EIO;
  }
  return 0;
}

int nand_verify_page_oob(mtd_info *mtd, const mtd_oob_ops *ops, loff_t ofs) {
  HeapPtr<u8> page = dma_buffer(ops->len + ops->ooblen);
  if (!page) return -ENOMEM;
  // The copy keeps the mode and the offset in the spare area, so the same bytes are read back, but
  // into a buffer of its own: the data first, the spare bytes behind it.
  mtd_oob_ops read = *ops;
  read.datbuf = page.get();
  read.oobbuf = page.get() + ops->len;
  bool same = !mtd_read_oob(mtd, ofs, &read) && !memcmp(read.datbuf, ops->datbuf, ops->len) &&
              !memcmp(read.oobbuf, ops->oobbuf, ops->ooblen);
  return same ? 0 : -EIO;
}

}  // namespace tarn
