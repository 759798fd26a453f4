// The mounted volume: where things are on it, and reading them.
#pragma once

#include <span>

#include "common/dma/dma.h"
#include "common/heap/heap.h"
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

// A block whose present content is still in the journal.
struct JournaledBlock {
  u64 block;
  u64 copy;      // where it is
  bool escaped;  // the copy begins with zeros instead of the journal's magic
  size_t order;  // in the journal
};

// The block read last.
struct ext_block_cache {
  u8 *buf;
  u64 block;
};

struct ext_filesystem {
  blk_desc *dev_desc;
  disk_partition partition;
  ext2_sblock sb;
  u32 blksz;        // of the file system
  u32 sect_perblk;  // device blocks in it
  u32 inodesz;
  u16 gdsize;         // group descriptor
  u32 gdtable_blkno;  // first block of the group descriptors
  u64 total_blocks;
  u32 no_blkgrp;
  ext_block_cache descriptors, inodes;
  std::span<JournaledBlock> journaled;  // on the heap, in the order of their numbers
};

// Null when nothing is mounted.
ext_filesystem *get_fs();

bool ext4fs_mount(blk_desc *device, const disk_partition &partition);
void ext4fs_unmount();
// Reads the superblock again after the volume was changed.
bool ext4fs_remount();

// `offset` counts from the start of the block and may pass its end.
bool ext4fs_read_blocks(u64 block, u64 offset, u64 length, void *buffer);
inline bool ext4fs_read_block(u64 block, void *buffer) { return ext4fs_read_blocks(block, 0, get_fs()->blksz, buffer); }

// Where an inode is.
struct InodePlace {
  u64 block;
  u32 offset;
};
bool ext4fs_find_inode(u32 ino, InodePlace *place);
bool ext4fs_read_inode(u32 ino, ext2_inode *inode);

inline u16 inode_type(const ext2_inode &inode) { return inode.mode & MODE_TYPE; }
u64 inode_size(const ext2_inode &inode);
// The text is in the inode.
inline bool is_short_symlink(const ext2_inode &inode) {
  return inode_type(inode) == MODE_SYMLINK && inode_size(inode) < SHORT_SYMLINK;
}

u64 ext4fs_bg_get_block_id(const ext2_block_group &group);
u64 ext4fs_bg_get_inode_id(const ext2_block_group &group);
u64 ext4fs_bg_get_inode_table_id(const ext2_block_group &group);

}  // namespace tarn
