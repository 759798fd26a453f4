// A mounted volume: its layout, and reading its blocks and inodes.
#pragma once

#include "common/dma/dma.h"
#include "common/heap/growing_array.h"
#include "drivers/block/partitions/part.h"
#include "ext4_format.h"

namespace tarn {

// Memory for file-system blocks, aligned for the transfers of the storage controllers.
struct BlockBuffer {
  BlockBuffer() = default;
  explicit BlockBuffer(size_t size) : data{dma_buffer(size).release()} {}
  BlockBuffer(BlockBuffer &&other) : data{other.data} { other.data = nullptr; }
  BlockBuffer &operator=(BlockBuffer &&other) {
    std::swap(data, other.data);
    return *this;
  }
  ~BlockBuffer() { tarn::free(data); }
  explicit operator bool() const { return data; }

  u8 *data = nullptr;
};

// A block whose current content is still in the journal.
struct JournaledBlock {
  u64 block;
  u64 copy;      // the volume's block that has this content
  bool escaped;  // the copy begins with zeros instead of the journal's magic
  size_t order;  // the higher, the later in the journal
};

// The block read last.
struct ext_block_cache {
  HeapPtr<u8> buf;
  u64 block;
};

// Where an inode is.
struct InodePlace {
  u64 block;
  u32 offset;
};

struct ext_filesystem {
  // Returns 0 if the partition holds such a file system, -ENODATA if it doesn't, or another error if it can't be read.
  // On failure, this object stays unchanged.
  [[nodiscard]] int mount(blk_desc *device, const disk_partition &partition);
  // Mounts the volume again after it was changed.
  [[nodiscard]] bool remount() { return !mount(dev_desc, disk_partition{partition}); }

  // `offset` is relative to the start of the block, and may be past its end.
  [[nodiscard]] bool read_blocks(u64 block, u64 offset, u64 length, void *buffer) const;
  [[nodiscard]] bool read_block(u64 block, void *buffer) const { return read_blocks(block, 0, blksz, buffer); }
  [[nodiscard]] bool find_inode(u32 ino, InodePlace *place);
  [[nodiscard]] bool read_inode(u32 ino, ext2_inode *inode);

  u64 start_of_group(u32 index) const { return sb.first_data_block + u64(index) * sb.blocks_per_group; }
  bool group_holds_superblock(u32 index) const;

  blk_desc *dev_desc;
  disk_partition partition;
  ext2_sblock sb;
  u32 blksz;        // of the file system
  u32 sect_perblk;  // device blocks per file-system block
  u32 inodesz;
  u16 gdsize;         // size of a group descriptor
  u32 gdtable_blkno;  // first block of the group descriptors
  u64 total_blocks;
  u32 no_blkgrp;
  ext_block_cache descriptors, inodes;
  GrowingArray<JournaledBlock> journaled;  // sorted by `block`
  // A transfer failed, or memory for what was read: load() ignores invalid journals, but not unreadable ones.
  mutable bool read_failed = false;

 private:
  [[nodiscard]] int load();
  [[nodiscard]] int take_geometry();
  const u8 *cached_block(ext_block_cache &cache, u64 block);
  u64 descriptor_block(u32 number) const;
  [[nodiscard]] bool read_group(u32 index, ext2_block_group *group);
  [[nodiscard]] bool read_in_place(u64 block, u64 offset, u64 length, void *buffer) const;
  [[nodiscard]] bool read_copy(const JournaledBlock &journaled, u64 offset, u64 length, u8 *buffer) const;
};

inline u16 inode_type(const ext2_inode &inode) { return inode.mode & MODE_TYPE; }
u64 inode_size(const ext2_inode &inode);
// Whether the link's target is stored in the inode itself.
inline bool is_short_symlink(const ext2_inode &inode) {
  return inode_type(inode) == MODE_SYMLINK && inode_size(inode) < SHORT_SYMLINK;
}

u64 ext4fs_bg_get_block_id(const ext2_block_group &group);
u64 ext4fs_bg_get_inode_id(const ext2_block_group &group);
u64 ext4fs_bg_get_inode_table_id(const ext2_block_group &group);

}  // namespace tarn
