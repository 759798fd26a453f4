// The table of bad blocks in memory, and when its copies on the flash are read, created or updated.
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/panic/bug.h"
#include "common/time/cyclic.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/bad_blocks/nand_bad_marks.h"
#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt_storage.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The patterns must differ, because both copies are searched for in the same blocks and nothing
// else tells them apart.
constexpr u8 bbt_pattern[] = {'B', 'b', 't', '0'}, mirror_pattern[] = {'1', 't', 'b', 'B'};
constexpr u8 scan_ff_pattern[] = {0xff, 0xff};

// The 2 is the number of bits for each block in the stored table, see NAND_BBT_OPT_BITS_MASK.
constexpr u32 kTableOptions =
    2 | NAND_BBT_OPT_FROM_END | NAND_BBT_OPT_PER_CHIP | NAND_BBT_OPT_VERSION | NAND_BBT_OPT_CREATE | NAND_BBT_OPT_WRITE;

constexpr nand_bbt_descr in_spare(const u8 *pattern) {
  return {.options = kTableOptions, .offs = 8, .veroffs = 12, .len = 4, .maxblocks = 4, .pattern = pattern};
}
// The pattern takes bytes 0 to 3 of the page's data and the version byte 4. verify_bbt_descr()
// insists that the version directly follows the pattern.
constexpr nand_bbt_descr in_data(const u8 *pattern) {
  return {.options = kTableOptions | NAND_BBT_OPT_NO_OOB, .veroffs = 4, .len = 4, .maxblocks = 4, .pattern = pattern};
}

// These can't be const, since the pages and versions of the copies are kept in the descriptors
// themselves.
constinit nand_bbt_descr bbt_main_descr = in_spare(bbt_pattern), bbt_mirror_descr = in_spare(mirror_pattern);
constinit nand_bbt_descr bbt_main_no_oob_descr = in_data(bbt_pattern),
                         bbt_mirror_no_oob_descr = in_data(mirror_pattern);

// Descriptors that are already set stay in use, for example when the table is loaded again.
// Without a table on the flash both become null, and nand_default_bbt() takes a null `bbt_td` as
// the order to scan the blocks' own marks.
void choose_descriptors(nand_chip *chip) {
  if (!(chip->bbt_options & NAND_BBT_OPT_ON_FLASH)) {
    chip->bbt_td = chip->bbt_md = nullptr;
  } else if (!chip->bbt_td) {
    bool no_oob = chip->bbt_options & NAND_BBT_OPT_NO_OOB;
    chip->bbt_td = no_oob ? &bbt_main_no_oob_descr : &bbt_main_descr;
    chip->bbt_md = no_oob ? &bbt_mirror_no_oob_descr : &bbt_mirror_descr;
  }
}

int create_badblock_pattern(nand_chip *chip) {
  if (chip->badblock_pattern) return 0;
  auto *pattern = static_cast<nand_bbt_descr *>(calloc(1, sizeof(nand_bbt_descr)));
  if (!pattern) return -ENOMEM;
  // NAND_BBT_OPT_NO_OOB concerns the stored table, whereas the blocks' marks are in the spare area
  // in any case. create_bbt() stops with bug_on() if the flag is left in.
  pattern->options = (chip->bbt_options & ~NAND_BBT_OPT_NO_OOB) | NAND_BBT_OPT_DYNAMIC;
  pattern->offs = chip->badblockpos;
  pattern->len = chip->options & NAND_OPT_BUS16 ? 2 : 1;
  pattern->pattern = scan_ff_pattern;
  chip->badblock_pattern = pattern;
  return 0;
}

void verify_bbt_descr(const nand_chip *chip, const nand_bbt_descr *descr) {
  if (!descr) return;
  const u32 bits = descr->options & NAND_BBT_OPT_BITS_MASK;
  const u32 on_flash = chip->bbt_options & NAND_BBT_OPT_ON_FLASH, no_oob = chip->bbt_options & NAND_BBT_OPT_NO_OOB;
  bug_on(no_oob && !on_flash);
  bug_on(!bits);
  if (descr->options & NAND_BBT_OPT_NO_OOB) {
    bug_on(!on_flash || !no_oob);
    bug_on(descr->offs);
    bug_on(descr->options & NAND_BBT_OPT_VERSION && descr->veroffs != descr->len);
    // StoredTable::store() puts a pattern that belongs into the data at the start of its buffer.
    // If the block's other pages were kept, that would be the block's first page and not
    // necessarily the table's.
    bug_on(descr->options & NAND_BBT_OPT_SAVE_CONTENT);
  }
  // Pattern and entries must fit into one block, because a copy doesn't continue in a second one.
  bug_on(StoredTable{const_cast<nand_chip *>(chip), const_cast<nand_bbt_descr *>(descr)}.size() > chip->mtd.erasesize);
}

// Builds the table from the marks in the bad blocks themselves. `die` -1: for all dies.
int create_bbt(nand_chip *chip, int die) {
  mtd_info *mtd = &chip->mtd;
  const nand_bbt_descr &mark = *chip->badblock_pattern;
  bug_on(mark.options & NAND_BBT_OPT_NO_OOB);
  if (die >= chip->numchips) return -EINVAL;
  const DieBlocks range = blocks_of_die(chip, die);
  for (int block = range.first; block < range.first + range.count; block++) {
    schedule();
    auto [page, count] = marked_pages(chip, mark.options, loff_t(block) << chip->bbt_erase_shift);
    for (int i = 0; i < count; i++) {
      u8 *spare = chip->buffers->databuf;
      mtd_oob_ops ops = {.mode = MTD_OPS_PLACE_OOB, .ooblen = mtd->oobsize, .oobbuf = spare};
      int error = mtd_read_oob(mtd, page + i * loff_t(mtd->writesize), &ops);
      // Bit errors, even uncorrectable ones, don't end the scan, because the bytes that were read
      // are still compared. Any other error does, as the block's state would be unknown.
      if (error && error != -EUCLEAN && error != -EBADMSG) return error;
      // With the pattern from create_badblock_pattern(), the mark must be exactly 0xff. So one
      // cleared bit is enough here, whatever `badblockbits` says.
      if (!memcmp(spare + mark.offs, mark.pattern, mark.len)) continue;
      mark_entry(chip, block, BBT_ENTRY_FACTORY_BAD);
      mtd->ecc_stats.badblocks++;
      // One mark is enough. Going on would count a block with two marks twice in the statistics.
      break;
    }
  }
  return 0;
}

// What check_create() has to do for one slot: scan the blocks if `create` is set, otherwise load
// the copy `read`, and then write the copies that are flagged.
struct Plan {
  bool create;
  nand_bbt_descr *read;
  bool write_main, write_mirror;
};

// Decides only by which copies were found and by their versions. A missing copy is written from
// the other one, and an older copy is replaced by the newer. Without versions both count as 0, so
// the main copy is read and neither is written.
Plan make_plan(const nand_chip *chip, int slot) {
  nand_bbt_descr *main = chip->bbt_td, *mirror = chip->bbt_md;
  bool has_main = main->pages[slot] != -1, has_mirror = mirror && mirror->pages[slot] != -1;
  if (!has_main && !has_mirror) return {.create = true, .write_main = true, .write_mirror = mirror != nullptr};
  if (!has_mirror) return {.read = main, .write_mirror = mirror != nullptr};
  if (!has_main) return {.read = mirror, .write_main = true};
  // Versions wrap around after 255, so the sign of the 8-bit difference decides. For main 1 and
  // mirror 255 it is 2, so the main copy is newer.
  s8 difference = s8(main->version[slot] - mirror->version[slot]);
  if (!difference) return {.read = main};
  return difference > 0 ? Plan{.read = main, .write_mirror = true} : Plan{.read = mirror, .write_main = true};
}

// Loads or creates the table for one die (-1: for all), and writes copies that are missing or old.
int check_create(nand_chip *chip, int die) {
  // This is read before the loop changes the state. For a later die it is also false if an earlier
  // one has set UNREAD.
  const bool all_found = chip->bbt_state == BbtState::COMPLETE;
  const int slot = std::max(die, 0);
  nand_bbt_descr *main = chip->bbt_td, *mirror = chip->bbt_md;
  while (true) {
    Plan plan = make_plan(chip, slot);
    if (plan.create) {
      if (!(main->options & NAND_BBT_OPT_CREATE)) return 0;
      if (!(chip->bbt_options & NAND_BBT_OPT_CREATE_EMPTY))
        if (int error = create_bbt(chip, die)) return error;
      // A copy that couldn't be read may still be on the flash. So the scanned table is used in
      // memory only, and no new copy is written here that could compete with it.
      if (!all_found) {
        chip->bbt_state = BbtState::UNREAD;
        return 0;
      }
      main->version[slot] = 1;
    } else {
      int error = StoredTable{chip, plan.read}.read(die);
      if (error == -EBADMSG) {
        // This copy can't be corrected, so it is forgotten and a new plan is made from what is
        // left. read() hasn't marked any entries in this case. The loop ends, since each such pass
        // removes one of at most two copies, and with none left a table is created.
        plan.read->pages[slot] = -1;
        plan.read->version[slot] = 0;
        continue;
      }
      if (error && error != -EUCLEAN) {
        chip->bbt_state = BbtState::UNREAD;
        return error;
      }
      bool unversioned_mirror =
          mirror && plan.read == main && !plan.write_mirror && !(main->options & NAND_BBT_OPT_VERSION);
      // The mirror only adds bad blocks that are missing in the main copy, so errors don't matter.
      if (unversioned_mirror) (void)StoredTable{chip, mirror}.read(die);
      // The table was still correctable, but bits have flipped. Writing both copies again renews
      // them before more errors add up.
      if (error == -EUCLEAN) plan.write_main = plan.write_mirror = true;
      if (!all_found) plan.write_main = plan.write_mirror = false;  // a copy that couldn't be read may be newer
      main->version[slot] = plan.read->version[slot];
    }
    // Both copies get the same version before they are written, so that the next start finds them
    // equal and doesn't replace either.
    if (mirror) mirror->version[slot] = main->version[slot];
    // Each write gets the other descriptor, so that the two copies never choose the same block.
    if (plan.write_main)
      if (int error = StoredTable{chip, main}.write(die, mirror)) return error;
    return plan.write_mirror && mirror ? StoredTable{chip, mirror}.write(die, main) : 0;
  }
}

int load_stored_tables(nand_chip *chip) {
  nand_bbt_descr *main = chip->bbt_td, *mirror = chip->bbt_md;
  for (nand_bbt_descr *descr : {main, mirror}) verify_bbt_descr(chip, descr);
  // Both copies are searched before any table is loaded, because check_create() may write only if
  // it knows that no copy was missed. The search goes on after a failure, since the other copy may
  // be usable.
  for (nand_bbt_descr *descr : {main, mirror})
    if (descr && !StoredTable{chip, descr}.find()) chip->bbt_state = BbtState::OLDER;
  // The main descriptor decides for both copies whether there is one table for each die or a
  // single one for all.
  if (!(main->options & NAND_BBT_OPT_PER_CHIP)) return check_create(chip, -1);
  int error = 0;
  for (int die = 0; die < chip->numchips && !error; die++) error = check_create(chip, die);
  return error;
}

int tables_of(const nand_chip *chip, const nand_bbt_descr *descr) {
  return descr->options & NAND_BBT_OPT_PER_CHIP ? chip->numchips : 1;
}

// Visits the blocks that contain a copy, or may get one.
template <class Visit>
void visit_blocks_of_table(nand_chip *chip, nand_bbt_descr *descr, int slot, Visit visit) {
  const StoredTable table{chip, descr};
  // A writable table may move to any of its candidate blocks when one wears out, so all of them
  // count. A table that is read-only or at a fixed page occupies just the block where it is, if
  // there is one.
  if (descr->options & NAND_BBT_OPT_WRITE && !(descr->options & NAND_BBT_OPT_ABS_PAGE)) {
    const int die = descr->options & NAND_BBT_OPT_PER_CHIP ? slot : -1;
    for (int i = 0; i < descr->maxblocks; i++) visit(table.candidate(die, i));
  } else if (descr->pages[slot] != -1) {
    visit(table.block_of_page(descr->pages[slot]));
  }
}

void keep_blocks_for_table(nand_chip *chip, nand_bbt_descr *descr) {
  if (!descr) return;
  for (int slot = 0; slot < tables_of(chip, descr); slot++) {
    int changed = -1;
    visit_blocks_of_table(chip, descr, slot, [&](int block) {
      // Remembering one changed block is enough, because nand_update_bbt() uses the offset only to
      // find the die and then writes that die's whole table.
      if (entry_of(chip, block) != BBT_ENTRY_RESERVED) changed = block;
      mark_entry(chip, block, BBT_ENTRY_RESERVED);
    });
    // Errors don't matter: in memory, the blocks are reserved anyway.
    if (changed >= 0 && descr->reserved_block_code)
      (void)nand_update_bbt(&chip->mtd, loff_t(changed) << chip->bbt_erase_shift);
  }
}

// Builds the table again, because some copies on the flash couldn't be read at the start. Keeps the old table if this
// fails.
int reload_stored_tables(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  const auto former_stats = mtd->ecc_stats;
  const BbtState former_state = chip->bbt_state;
  // nand_default_bbt() overwrites `chip->bbt`, so the old table is held here. It is freed on
  // return if the new one is in place, and handed back by release() if not.
  HeapPtr<u8> former{std::exchange(chip->bbt, nullptr)};
  // Loading counts the bad blocks again, so the old number must not be added to.
  mtd->ecc_stats.badblocks = 0;
  int error = nand_default_bbt(mtd);
  if (!error) return 0;
  chip->bbt = former.release();
  chip->bbt_state = former_state;
  mtd->ecc_stats = former_stats;
  return error;
}

int block_at(const nand_chip *chip, loff_t offs) { return int(offs >> chip->bbt_erase_shift); }

}  // namespace

int nand_default_bbt(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  choose_descriptors(chip);
  if (int error = create_badblock_pattern(chip)) return error;
  // Two bits for each block make four blocks a byte: 128 MiB in blocks of 128 KiB are 1024 blocks
  // and take 256 bytes. The minimum of 1 serves devices with fewer than four blocks.
  chip->bbt = static_cast<u8 *>(calloc(1, std::max<u64>(1, mtd->size >> (chip->bbt_erase_shift + 2))));
  if (!chip->bbt) return -ENOMEM;

  // Loading starts from COMPLETE and only lowers the state, so this must come first.
  chip->bbt_state = BbtState::COMPLETE;
  int error = chip->bbt_td ? load_stored_tables(chip) : create_bbt(chip, -1);
  if (error) {
    if (!chip->bbt_td) log_err(UCLASS_MTD, "nand_bbt: can't scan flash and build the RAM-based BBT\n");
    free(chip->bbt);
    chip->bbt = nullptr;
    // If the state is still COMPLETE, no copy went unread and there is none to protect. Otherwise
    // UNREAD makes nand_holds_unread_bbt() report the blocks where one may be.
    chip->bbt_state = chip->bbt_state == BbtState::COMPLETE ? BbtState::NONE : BbtState::UNREAD;
    return error;
  }
  // This has to wait until the table is loaded, since it compares and changes entries and may
  // write the table through nand_update_bbt().
  keep_blocks_for_table(chip, chip->bbt_td);
  keep_blocks_for_table(chip, chip->bbt_md);
  return 0;
}

int nand_isbad_bbt(mtd_info *mtd, loff_t offs, int allowbbt) {
  const nand_chip *chip = mtd_to_nand(mtd);
  switch (entry_of(chip, block_at(chip, offs))) {
    case BBT_ENTRY_GOOD: return 0;
    // Callers that work on the table itself pass `allowbbt`, as they would otherwise be refused
    // its blocks.
    case BBT_ENTRY_RESERVED: return allowbbt ? 0 : 2;
    default: return 1;
  }
}

int nand_isreserved_bbt(mtd_info *mtd, loff_t offs) {
  const nand_chip *chip = mtd_to_nand(mtd);
  return entry_of(chip, block_at(chip, offs)) == BBT_ENTRY_RESERVED;
}

// Looks through the candidate blocks of both copies on every die, so it also returns true for
// blocks that hold no copy.
bool nand_holds_unread_bbt(nand_chip *chip, loff_t offs) {
  if (chip->bbt_state != BbtState::UNREAD) return false;
  bool found = false;
  for (nand_bbt_descr *descr : {chip->bbt_td, chip->bbt_md})
    for (int slot = 0; descr && slot < tables_of(chip, descr); slot++)
      visit_blocks_of_table(chip, descr, slot, [&](int block) { found |= block == block_at(chip, offs); });
  return found;
}

bool nand_bbt_is_complete(const nand_chip *chip) {
  // If the table isn't kept on the flash, there is no copy that could replace the one in memory.
  return chip->bbt_state == BbtState::COMPLETE || !(chip->bbt_options & NAND_BBT_OPT_ON_FLASH);
}

int nand_markbad_bbt(mtd_info *mtd, loff_t offs) {
  nand_chip *chip = mtd_to_nand(mtd);
  // Loading must come before marking, because it replaces the table in memory and a mark made
  // earlier would be lost. If it fails, the block isn't marked here at all.
  if (int error = nand_bbt_is_complete(chip) ? 0 : reload_stored_tables(mtd)) return error;
  if (!chip->bbt) return 0;
  mark_entry(chip, block_at(chip, offs), BBT_ENTRY_WORN);
  if (!(chip->bbt_options & NAND_BBT_OPT_ON_FLASH)) return 0;
  if (chip->bbt_state != BbtState::UNREAD) return nand_update_bbt(mtd, offs);
  // If the table can never be read, the blocks' own marks are used at every start. So this is only an error if there
  // are no marks.
  log_err(UCLASS_MTD, "nand_bbt: can't read the bad block table, so the bad block at %#llx is not added to it\n", offs);
  return chip->bbt_options & NAND_BBT_OPT_NO_OOB_BBM ? -EIO : 0;
}

int nand_update_bbt(mtd_info *mtd, loff_t offs) {
  nand_chip *chip = mtd_to_nand(mtd);
  nand_bbt_descr *main = chip->bbt_td, *mirror = chip->bbt_md;
  if (!chip->bbt || !main) return -EINVAL;
  const int die = main->options & NAND_BBT_OPT_PER_CHIP ? int(offs >> chip->chip_shift) : -1;
  // Both versions rise together, before anything is written. If only one copy can then be written,
  // it has the higher version on the flash and make_plan() prefers it at the next start.
  for (nand_bbt_descr *descr : {main, mirror})
    if (descr) descr->version[std::max(die, 0)]++;
  // If one copy can't be written, the other is written anyway.
  int error = main->options & NAND_BBT_OPT_WRITE ? StoredTable{chip, main}.write(die, mirror) : 0;
  if (!mirror || !(mirror->options & NAND_BBT_OPT_WRITE)) return error;
  int mirror_error = StoredTable{chip, mirror}.write(die, main);
  // The main copy's error takes precedence if both writes fail.
  return error ? error : mirror_error;
}

}  // namespace tarn
