// Finds, reads and writes one copy of the table of bad blocks in the last blocks of a chip.
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt_storage.h"

#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/nand_die.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Returns the bits to clear in a block's stored entry. Good blocks have all bits set.
u8 cleared_bits(u8 entry, u32 bits) {
  u8 all = u8((1u << bits) - 1);
  switch (entry) {
    // With two bits, a worn block is stored as binary 10 and a factory bad one as 00. With four
    // bits, worn is 0x3. With one bit both become 0, which read() takes for factory bad.
    case BBT_ENTRY_WORN: return bits == 1 ? 0x01 : bits == 2 ? 0x01 : bits == 4 ? 0x0c : 0x0f;
    case BBT_ENTRY_FACTORY_BAD: return all;
    // Reserved blocks are stored like good ones. keep_blocks_for_table() reserves them again
    // whenever the table is loaded.
    default: return 0;
  }
}

}  // namespace

bool StoredTable::is_protected(int die) const {
  DieCursor at{chip_, die * chip_->chipsize};
  // Any result but 0 counts as protected, errors included, so write() gives up before it erases a
  // block.
  return nand_check_wp(&chip_->mtd) != 0;
}

u32 StoredTable::size() const { return data_pattern_length() + table_bytes(range(0).count); }

int StoredTable::candidate(int die, int n) const {
  DieBlocks blocks = range(die);
  // From the end, `n` counts downwards: in a die with blocks 0 to 1023, candidate 0 is block 1023
  // and candidate 3 is block 1020.
  return descr_->options & NAND_BBT_OPT_FROM_END ? blocks.first + blocks.count - 1 - n : blocks.first + n;
}

// Checks whether the page contains the table's pattern. Uncorrectable bits don't matter, since other data won't match
// the pattern. But a page that can't be read at all may contain a table, so this sets `unreadable_`.
bool StoredTable::read_pattern(int page, u8 *buffer, u8 *version) {
  mtd_info *mtd = &chip_->mtd;
  loff_t offset = loff_t(page) << chip_->page_shift;
  u8 *mark = buffer;
  if (marked_in_data()) {
    size_t length;
    (void)mtd_read(mtd, offset, data_pattern_length(), &length, buffer);
    // The assignment sets the flag and the negation makes the result false. `version` isn't
    // written in this case, so it is valid only after a complete read.
    if (length != data_pattern_length()) return !(unreadable_ = true);
  } else {
    // The spare area is placed behind the page's data, which is why find() allocates room for
    // both.
    mark = buffer + mtd->writesize;
    mtd_oob_ops ops = {
        .mode = MTD_OPS_PLACE_OOB, .len = mtd->writesize, .ooblen = mtd->oobsize, .datbuf = buffer, .oobbuf = mark};
    (void)mtd_read_oob(mtd, offset, &ops);
    if (ops.oobretlen != ops.ooblen) return !(unreadable_ = true);
  }
  *version = has_version() ? mark[descr_->veroffs] : 0;
  return !memcmp(mark + descr_->offs, descr_->pattern, descr_->len);
}

// Tries all candidate blocks instead of stopping at the first match, and looks only at the first
// page of each. If two copies have the same version, the one that was tried first stays.
void StoredTable::find_on_die(int die, u8 *buffer) {
  int &page = descr_->pages[die];
  u8 &version = descr_->version[die];
  if (descr_->options & NAND_BBT_OPT_ABS_PAGE) {
    if (has_version()) (void)read_pattern(page, buffer, &version);  // the table is always here, even without a pattern
    return;
  }
  page = -1;
  version = 0;
  for (int i = 0; i < descr_->maxblocks; i++) {
    int tried = first_page(candidate(die, i));
    u8 its_version;
    if (!read_pattern(tried, buffer, &its_version)) continue;
    // Use the newest copy, because a block that can no longer be erased keeps its old one.
    if (page != -1 && s8(its_version - version) <= 0) continue;
    page = tried;
    version = its_version;
  }
}

bool StoredTable::find() {
  auto buffer = HeapPtr<u8>::zeroed(chip_->mtd.writesize + chip_->mtd.oobsize);
  int dies = descr_->options & NAND_BBT_OPT_PER_CHIP ? chip_->numchips : 1;
  for (int die = 0; die < dies; die++) {
    if (buffer) find_on_die(die, buffer.get());
    else descr_->pages[die] = -1;
  }
  // A missing buffer counts like an unreadable page: a copy may exist that wasn't seen. The flag
  // collects failures from all dies.
  return buffer && !unreadable_;
}

int StoredTable::read(int die) {
  mtd_info *mtd = &chip_->mtd;
  const DieBlocks blocks = range(die);
  const u32 length = data_pattern_length() + table_bytes(blocks.count);
  auto buffer = HeapPtr<u8>::zeroed(length);
  if (!buffer) return -ENOMEM;
  size_t done;
  int error = mtd_read(mtd, loff_t(descr_->pages[std::max(die, 0)]) << chip_->page_shift, length, &done, buffer.get());
  // After -EUCLEAN the data is corrected and can be used. Any other error returns before an entry
  // is marked, so the caller can try the other copy.
  if (error && error != -EUCLEAN) return error;

  const u8 *table = buffer.get() + data_pattern_length();
  const u8 good = u8((1u << bits()) - 1);
  for (int i = 0; i < blocks.count; i++) {
    // With two bits, block 5 is at bit 10, so its entry is in byte 1, shifted by 2. An entry must
    // not cross a byte, so the number of bits has to divide 8.
    u32 bit = u32(i) * bits();
    u8 code = table[bit / 8] >> bit % 8 & good;
    // Good entries leave the table in memory alone. Reading a second copy can therefore add bad
    // blocks but not remove them.
    if (code == good) continue;
    // This must be tested before the bad codes, because any code other than all ones would
    // otherwise count as bad.
    if (descr_->reserved_block_code && code == descr_->reserved_block_code) {
      mark_entry(chip_, blocks.first + i, BBT_ENTRY_RESERVED);
      mtd->ecc_stats.bbtblocks++;
      continue;
    }
    mark_entry(chip_, blocks.first + i, code ? BBT_ENTRY_WORN : BBT_ENTRY_FACTORY_BAD);
    mtd->ecc_stats.badblocks++;
  }
  // This is 0 or -EUCLEAN, which tells check_create() that the copies should be written again.
  return error;
}

// Prefers the block that the copy already has and then takes the first usable candidate. A table
// at a fixed page stays there whatever the state of its block. Returns -1 if no block is left.
int StoredTable::place(int die, const nand_bbt_descr *other) const {
  const int slot = std::max(die, 0);
  auto is_usable = [&](int block) {
    bool taken = other && other->pages[slot] != -1 && block_of_page(other->pages[slot]) == block;
    // Both bad states, 1 and 3, are odd, while good and reserved blocks, 0 and 2, can take the
    // table.
    return !(entry_of(chip_, block) & 1) && !taken;
  };
  int page = descr_->pages[slot];
  if (page != -1 && (descr_->options & NAND_BBT_OPT_ABS_PAGE || is_usable(block_of_page(page)))) return page;
  for (int i = 0; i < descr_->maxblocks; i++) {
    int block = candidate(die, i);
    if (is_usable(block)) return first_page(block);
  }
  return -1;
}

void StoredTable::put_entries(u8 *table, DieBlocks blocks) const {
  for (int i = 0; i < blocks.count; i++) {
    u32 bit = u32(i) * bits();
    // Bits are only cleared, so the table's bytes must be 0xff beforehand. store() sees to this on
    // each attempt.
    table[bit / 8] &= u8(~(cleared_bits(entry_of(chip_, blocks.first + i), bits()) << bit % 8));
  }
}

// `buffer` must be large enough for a block with its spare areas.
int StoredTable::store(int page, int die, u8 *buffer) const {
  mtd_info *mtd = &chip_->mtd;
  const DieBlocks blocks = range(die);
  int first = first_page(block_of_page(page));
  // Only the pages that the table needs are written: 1024 blocks with two bits take 256 bytes, so
  // one page of 2 KiB is enough.
  u32 table_at = data_pattern_length(), length = align_up(size(), mtd->writesize);
  if (!(descr_->options & NAND_BBT_OPT_SAVE_CONTENT)) {
    first = page;
    memset(buffer, 0xff, mtd->erasesize + (mtd->erasesize >> chip_->page_shift) * mtd->oobsize);
  } else {
    // The whole block is read, since erasing it would destroy the other pages. Only the table's
    // bytes are reset, and everything is written back from the block's first page.
    length = mtd->erasesize;
    table_at = u32(page - first) << chip_->page_shift;
    mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB,
                       .len = length,
                       .ooblen = (length >> chip_->page_shift) * mtd->oobsize,
                       .datbuf = buffer,
                       .oobbuf = buffer + length};
    int error = mtd_read_oob(mtd, loff_t(first) << chip_->page_shift, &ops);
    // Bit errors are accepted as long as all data arrived. After a short read the block isn't
    // erased, because its content would be lost.
    if (error && ops.retlen != ops.len) return error;
    memset(buffer + table_at, 0xff, table_bytes(blocks.count));
  }

  // The spare areas follow the data that is really written, so their position depends on `length`
  // and not on the block size.
  u8 *spare = buffer + length;
  u8 *mark = marked_in_data() ? buffer : spare + (page - first) * mtd->oobsize;
  memcpy(mark + descr_->offs, descr_->pattern, descr_->len);
  if (has_version()) mark[descr_->veroffs] = descr_->version[std::max(die, 0)];
  put_entries(buffer + table_at, blocks);

  u64 block = u64(block_of_page(page)) << chip_->bbt_erase_shift;
  erase_info erase = {.mtd = mtd, .addr = block, .len = mtd->erasesize};
  // From here on the old copy is gone, so the buffer has to be complete before this call.
  if (int error = nand_erase_nand(mtd, &erase, 1)) return error;
  mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB,
                     .len = length,
                     .ooblen = marked_in_data() ? 0 : (length >> chip_->page_shift) * mtd->oobsize,
                     .datbuf = buffer,
                     .oobbuf = marked_in_data() ? nullptr : spare};
  return nand_write_oob(mtd, loff_t(first) << chip_->page_shift, &ops);
}

int StoredTable::write(int die, const nand_bbt_descr *other) {
  const mtd_info &mtd = chip_->mtd;
  if (is_protected(std::max(die, 0))) return -EROFS;  // otherwise, the failing writes would make all blocks seem worn
  auto buffer = HeapPtr<u8>::zeroed(mtd.erasesize + (mtd.erasesize >> chip_->page_shift) * mtd.oobsize);
  if (!buffer) return -ENOMEM;
  // As a reference, this stores each chosen page in the descriptor, where find() also puts it and
  // the other copy's place() looks it up.
  int &page = descr_->pages[std::max(die, 0)];
  // Each -EIO makes one more block unusable for place(), so the loop ends after the last candidate
  // at the latest.
  while ((page = place(die, other)) != -1) {
    int error = store(page, die, buffer.get());
    if (!error) return 0;
    // Only -EIO is taken as a sign of wear. After other errors the block keeps its state, and a
    // table at a fixed page has no other place to go.
    if (error != -EIO || descr_->options & NAND_BBT_OPT_ABS_PAGE) return error;
    // The block is worn, so try the next one that is reserved for the table.
    mark_entry(chip_, block_of_page(page), BBT_ENTRY_WORN);
  }
  log_err(UCLASS_MTD, "No space left to write bad block table\n");
  return -ENOSPC;
}

}  // namespace tarn
