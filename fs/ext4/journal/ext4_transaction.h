// Changes to the volume's own structures. They are made in memory first. With a journal, they then reach the volume
// together or not at all.
#pragma once

#include "ext4_journal.h"

namespace tarn {

class Transaction {
 public:
  Transaction(ext_filesystem &fs, Journal &journal) : fs_{fs}, journal_{journal} {}
  ~Transaction();
  Transaction(const Transaction &) = delete;

  // Returns the block with this transaction's changes so far, to be read and changed further; null on failure.
  u8 *edit(u64 block);
  ext2_sblock *superblock();
  ext2_inode *inode(u32 ino);

  [[nodiscard]] bool ext4fs_update();

 private:
  struct Change {
    u64 block;
    BlockBuffer content;
    Change *next;
  };

  [[nodiscard]] bool write_in_place();

  ext_filesystem &fs_;
  Journal &journal_;
  Change *first_ = nullptr, *last_ = nullptr;
  size_t count_ = 0;
};

}  // namespace tarn
