// Free and used blocks and inodes: the bitmaps and counts of the block groups.
#pragma once

#include "fs/ext4/journal/ext4_transaction.h"

namespace tarn {

struct BlockRange {
  u64 start, count;
};

class Allocation {
 public:
  Allocation(const ext_filesystem &fs, Transaction &transaction) : fs_{fs}, transaction_{transaction} {}
  Allocation(const Allocation &) = delete;

  // Reads the group descriptors and sums up what is free.
  [[nodiscard]] bool open();
  u64 free_blocks() const { return free_blocks_; }

  // The next free blocks, up to `wanted` in a row; none when the volume is full or damaged. What is released by the
  // same transaction is not given out again: a power cut brings its owner back.
  BlockRange ext4fs_get_new_blocks(u64 wanted);
  // 0 when there is none.
  u32 ext4fs_get_new_inode_no();

  // False after a message when a file can't really have these blocks.
  [[nodiscard]] bool are_in_use(BlockRange range);
  // From here on nothing can be allocated.
  [[nodiscard]] bool release_blocks(BlockRange range);
  [[nodiscard]] bool release_inode(u32 ino);

  // Stores the counts and checksums.
  [[nodiscard]] bool close();

 private:
  ext2_block_group *group(u32 index) {
    return reinterpret_cast<ext2_block_group *>(descriptors_.data + size_t(index) * fs_.gdsize);
  }
  bool wide_groups() const { return fs_.gdsize >= sizeof(ext2_block_group); }
  bool has_checksums() const { return fs_.sb.feature_ro_compat & RO_COMPAT_GDT_CSUM; }
  u64 table_blocks() const { return align_up(u64(fs_.no_blkgrp) * fs_.gdsize, fs_.blksz) / fs_.blksz; }
  u64 inode_table_blocks() const;
  u16 ext4fs_checksum_update(u32 index, const u8 *descriptor) const;
  ext2_block_group read_group(u32 index);
  void change_group(u32 index, s64 free_blocks, s64 free_inodes);

  // Calls visit(group, its bitmap, first bit, end) for the parts of a range until it returns false.
  template <class Visit>
  [[nodiscard]] bool for_each_part(BlockRange range, Visit visit);
  u32 blocks_in(u32 index) const;
  template <class Visit>
  [[nodiscard]] bool for_each_own_range(u32 index, Visit visit);

  u8 *block_bitmap(u32 index);
  u8 *inode_bitmap(u32 index);
  [[nodiscard]] bool verify_blocks(u32 index, u8 *bitmap);
  bool damaged(u32 index);

  const ext_filesystem &fs_;
  Transaction &transaction_;
  BlockBuffer descriptors_;
  HeapPtr<u8> verified_;  // for each group: its bitmaps make sense, and its descriptor was changed
  u64 free_blocks_ = 0, free_inodes_ = 0;
  u64 next_block_ = 0;  // where the search for a free one goes on
};

}  // namespace tarn
