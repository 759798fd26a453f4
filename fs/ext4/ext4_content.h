// Puts a file's content on free blocks, mapped by tables of block numbers, which every version of the format knows.
#pragma once

#include "ext4_allocation.h"

namespace tarn {

class NewContent {
 public:
  NewContent(const ext_filesystem &fs, ByteView content);

  // How many the file will take, tables included.
  u64 blocks() const { return data_blocks_ + table_blocks_; }
  // Writes everything but the inode, which receives the block numbers.
  [[nodiscard]] bool write(Allocation &allocation, ext2_inode *inode);

 private:
  // The block for an entry that has `level` tables between it and the data, written with all that is below. 0 on
  // failure.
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
