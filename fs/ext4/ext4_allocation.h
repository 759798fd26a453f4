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

  // Reads the group descriptors and adds up the free blocks and inodes.
  [[nodiscard]] bool open();
  u64 free_blocks() const { return free_blocks_; }

  // Allocates the next free blocks, up to `wanted` contiguous ones; none if the volume is full or damaged. Blocks
  // released by the same transaction are not reused: after a power cut, they belong to their old file again.
  BlockRange ext4fs_get_new_blocks(u64 wanted);
  // Returns 0 if none is free or the volume is damaged.
  u32 ext4fs_get_new_inode_no();

  // Checks that these blocks can belong to a file: they are marked as used, and hold none of the file system's own
  // structures. Prints a message if not.
  [[nodiscard]] bool are_in_use(BlockRange range);
  // After this call, no more blocks can be allocated.
  [[nodiscard]] bool release_blocks(BlockRange range);
  [[nodiscard]] bool release_inode(u32 ino);

  // Adds the changed counts and checksums to the transaction.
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

  // Splits a range by groups, and calls visit(group, its bitmap, first bit, end) for each part until it returns false.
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
  HeapPtr<u8> verified_;  // for each group: BLOCKS_VERIFIED, INODES_VERIFIED, CHANGED
  u64 free_blocks_ = 0, free_inodes_ = 0;
  u64 next_block_ = 0;  // where the search for free blocks continues
};

}  // namespace tarn
