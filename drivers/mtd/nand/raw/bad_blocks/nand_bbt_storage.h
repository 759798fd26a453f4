// A copy of the table of bad blocks on the flash. Linux uses the same copies.
#pragma once

#include <algorithm>

#include "drivers/mtd/nand/raw/bad_blocks/nand_bbt.h"

namespace tarn {

struct DieBlocks {
  int first, count;
};

inline DieBlocks blocks_of_die(const nand_chip *chip, int die) {  // -1: of all dies
  int per_die = int(chip->chipsize >> chip->bbt_erase_shift);
  return die < 0 ? DieBlocks{0, per_die * chip->numchips} : DieBlocks{die * per_die, per_die};
}

inline u8 entry_of(const nand_chip *chip, int block) { return chip->bbt[block / 4] >> block % 4 * 2 & 3; }
inline void mark_entry(nand_chip *chip, int block, u8 entry) { chip->bbt[block / 4] |= u8(entry << block % 4 * 2); }

class StoredTable {
 public:
  StoredTable(nand_chip *chip, nand_bbt_descr *descr) : chip_{chip}, descr_{descr} {}

  u32 size() const;  // including pattern and version if they are in the data
  // The n-th block that may hold the table.
  int candidate(int die, int n) const;
  int block_of_page(int page) const { return page >> (chip_->bbt_erase_shift - chip_->page_shift); }

  [[nodiscard]] bool find();  // on every die; false if a page that may contain a copy can't be read
  // -EBADMSG: the copy is lost; -EUCLEAN: it was read, and should be written again.
  [[nodiscard]] int read(int die);
  // Writes the table to its old block, or to another one if that isn't usable. `other` is the copy whose block must not
  // be used.
  [[nodiscard]] int write(int die, const nand_bbt_descr *other);

 private:
  bool has_version() const { return descr_->options & NAND_BBT_OPT_VERSION; }
  bool marked_in_data() const { return descr_->options & NAND_BBT_OPT_NO_OOB; }
  u32 bits() const { return descr_->options & NAND_BBT_OPT_BITS_MASK; }
  u32 data_mark_length() const { return marked_in_data() ? u32(descr_->len + has_version()) : 0; }
  u32 table_bytes(int blocks) const { return u32(blocks) * bits() / 8; }
  int first_page(int block) const { return block << (chip_->bbt_erase_shift - chip_->page_shift); }
  DieBlocks range(int die) const {
    return blocks_of_die(chip_, descr_->options & NAND_BBT_OPT_PER_CHIP ? std::max(die, 0) : -1);
  }

  bool is_protected(int die) const;
  [[nodiscard]] bool read_mark(int page, u8 *buffer, u8 *version);
  void find_on_die(int die, u8 *buffer);
  [[nodiscard]] int place(int die, const nand_bbt_descr *other) const;
  void put_entries(u8 *table, DieBlocks blocks) const;
  [[nodiscard]] int store(int page, int die, u8 *buffer) const;

  nand_chip *chip_;
  nand_bbt_descr *descr_;
  bool unreadable_ = false;
};

}  // namespace tarn
