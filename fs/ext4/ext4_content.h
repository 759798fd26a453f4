// Writes a file's content to free blocks, mapped by tables of block numbers, which every version of the format
// supports.
#pragma once

#include "ext4_allocation.h"

namespace tarn {

class NewContent {
 public:
  NewContent(const ext_filesystem &fs, ByteView content);

  // How many blocks the file needs, including the tables.
  u64 blocks() const { return data_blocks_ + table_blocks_; }
  // Writes the data and the tables, and sets the block numbers in `inode`, which the caller writes.
  [[nodiscard]] bool write(Allocation &allocation, ext2_inode *inode);

 private:
  // Writes the block for an entry with `level` tables between it and the data, along with everything below that block.
  // Returns its number, or 0 on failure.
  u32 next_block(u32 level);
  u32 next_data();
  [[nodiscard]] bool fill(le32 *entries, u32 count, u32 level);

  const ext_filesystem &fs_;
  ByteView content_;  // what is not yet written
  u64 data_blocks_, table_blocks_ = 0;
  Allocation *allocation_ = nullptr;
  BlockRange written_{};  // blocks with data that are not yet mapped
  u64 left_ = 0;          // data blocks that are not yet mapped
};

}  // namespace tarn
