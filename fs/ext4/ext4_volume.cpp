#include "ext4_volume.h"

#include <algorithm>

#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "fs/ext4/journal/ext4_journal_replay.h"
#include "fs/fs_types.h"

namespace tarn {

namespace {

ext_filesystem *ext4fs_root;

constexpr lbaint_t SMALLEST_PARTITION = 1024;  // in device blocks
constexpr u32 LARGEST_BLOCK_SHIFT = 6;         // 64 KiB

constexpr u64 join(u32 high, u32 low) { return u64(high) << 32 | low; }

bool read_superblock(ext_filesystem &fs) {
  return fs_devread(fs.dev_desc, &fs.partition, 0, EXT2_SUPERBLOCK_OFFSET, EXT2_SUPERBLOCK_SIZE, &fs.sb);
}

// Takes the sizes from the superblock. False when they can't be true.
bool take_geometry(ext_filesystem &fs) {
  const ext2_sblock &sb = fs.sb;
  if (sb.magic != EXT2_MAGIC || sb.log2_block_size > LARGEST_BLOCK_SHIFT) return false;
  bool first_revision = sb.revision_level == 0;
  bool wide = !first_revision && sb.feature_incompat & INCOMPAT_64BIT;
  fs.blksz = 1024u << sb.log2_block_size;
  fs.sect_perblk = u32(fs.blksz / fs.dev_desc->blksz);
  fs.gdtable_blkno = EXT2_SUPERBLOCK_OFFSET / fs.blksz + 1;
  fs.inodesz = first_revision ? 128 : u32(sb.inode_size);
  fs.gdsize = wide ? u16(sb.descriptor_size) : 32;
  fs.total_blocks = join(wide ? u32(sb.total_blocks_high) : 0, sb.total_blocks);
  if (!fs.sect_perblk || !sb.inodes_per_group || !sb.blocks_per_group) return false;
  if (fs.inodesz < sizeof(ext2_inode) || fs.inodesz > fs.blksz || fs.gdsize < 32 || fs.gdsize > fs.blksz) return false;
  if (fs.total_blocks <= sb.first_data_block) return false;
  u64 groups = (fs.total_blocks - sb.first_data_block + sb.blocks_per_group - 1) / sb.blocks_per_group;
  fs.no_blkgrp = u32(groups);
  return groups == fs.no_blkgrp;
}

// The block through one of the caches; null when it can't be read.
const u8 *cached_block(ext_block_cache &cache, u64 block) {
  if (cache.buf && cache.block == block) return cache.buf;
  if (!cache.buf) cache.buf = dma_buffer(ext4fs_root->blksz).release();
  if (!cache.buf) return nullptr;
  cache.block = block;
  if (ext4fs_read_block(block, cache.buf)) return cache.buf;
  tarn::free(std::exchange(cache.buf, nullptr));
  return nullptr;
}

void forget(ext_block_cache &cache) { tarn::free(std::exchange(cache.buf, nullptr)); }

bool read_group(u32 index, ext2_block_group *group) {
  const ext_filesystem &fs = *ext4fs_root;
  u32 per_block = fs.blksz / fs.gdsize;
  const u8 *table = cached_block(ext4fs_root->descriptors, fs.gdtable_blkno + index / per_block);
  if (!table) return false;
  *group = {};
  memcpy(static_cast<void *>(group), table + index % per_block * fs.gdsize,
         fs.gdsize < sizeof *group ? fs.gdsize : sizeof *group);
  return true;
}

bool read_in_place(u64 block, u64 offset, u64 length, void *buffer) {
  const ext_filesystem &fs = *ext4fs_root;
  if (block >= fs.total_blocks) return false;
  return fs_devread(fs.dev_desc, &fs.partition, block * fs.sect_perblk, offset, length, buffer);
}

// A part of one block.
bool read_copy(const JournaledBlock &journaled, u64 offset, u64 length, u8 *buffer) {
  if (!read_in_place(journaled.copy, offset, length, buffer)) return false;
  be32 magic = JBD2_MAGIC;
  if (journaled.escaped && offset < sizeof magic) {
    memcpy(buffer, reinterpret_cast<u8 *>(&magic) + offset, std::min<u64>(length, sizeof magic - offset));
  }
  return true;
}

}  // namespace

ext_filesystem *get_fs() { return ext4fs_root; }

bool ext4fs_mount(blk_desc *device, const disk_partition &partition) {
  ext4fs_unmount();
  if (!device || partition.size < SMALLEST_PARTITION) return false;
  auto fs = HeapPtr<ext_filesystem>::zeroed();
  if (!fs) return false;
  fs->dev_desc = device;
  fs->partition = partition;
  if (!read_superblock(*fs) || !take_geometry(*fs)) return false;
  ext4fs_root = fs.release();
  if (ext4fs_root->sb.feature_incompat & INCOMPAT_RECOVER) {
    // The system before was interrupted: much of what it had stored is only in the journal. Reading changes nothing.
    GrowingArray<JournaledBlock> journaled = list_journaled_blocks();
    forget(ext4fs_root->descriptors);
    forget(ext4fs_root->inodes);
    ext4fs_root->journaled = journaled.release();
  }
  ext2_inode root;
  if (ext4fs_read_inode(EXT2_ROOT_INODE, &root) && inode_type(root) == MODE_DIRECTORY) return true;
  ext4fs_unmount();
  return false;
}

void ext4fs_unmount() {
  if (!ext4fs_root) return;
  forget(ext4fs_root->descriptors);
  forget(ext4fs_root->inodes);
  tarn::free(ext4fs_root->journaled.data());
  tarn::free(std::exchange(ext4fs_root, nullptr));
}

bool ext4fs_remount() { return ext4fs_mount(ext4fs_root->dev_desc, disk_partition{ext4fs_root->partition}); }

bool ext4fs_read_blocks(u64 block, u64 offset, u64 length, void *buffer) {
  std::span<const JournaledBlock> journaled = ext4fs_root->journaled;
  if (journaled.empty()) return read_in_place(block, offset, length, buffer);
  u8 *out = static_cast<u8 *>(buffer);
  u64 size = ext4fs_root->blksz;
  for (u64 piece; length; out += piece, length -= piece, offset += piece) {
    block += offset / size;
    offset %= size;
    auto next = std::ranges::lower_bound(journaled, block, {}, &JournaledBlock::block);
    bool here = next != journaled.end() && next->block == block;
    u64 blocks = here || next == journaled.end() ? 1 : next->block - block;
    piece = next == journaled.end() ? length : std::min(length, blocks * size - offset);
    if (!(here ? read_copy(*next, offset, piece, out) : read_in_place(block, offset, piece, out))) return false;
  }
  return true;
}

bool ext4fs_find_inode(u32 ino, InodePlace *place) {
  const ext_filesystem &fs = *ext4fs_root;
  if (!ino || (ino - 1) / fs.sb.inodes_per_group >= fs.no_blkgrp) return false;
  ext2_block_group group;
  if (!read_group((ino - 1) / fs.sb.inodes_per_group, &group)) return false;
  u32 index = (ino - 1) % fs.sb.inodes_per_group, per_block = fs.blksz / fs.inodesz;
  *place = {ext4fs_bg_get_inode_table_id(group) + index / per_block, index % per_block * fs.inodesz};
  return true;
}

bool ext4fs_read_inode(u32 ino, ext2_inode *inode) {
  InodePlace place;
  if (!ext4fs_find_inode(ino, &place)) return false;
  const u8 *table = cached_block(ext4fs_root->inodes, place.block);
  if (table) memcpy(static_cast<void *>(inode), table + place.offset, sizeof *inode);
  return table;
}

// Directories once used the upper half for something else.
u64 inode_size(const ext2_inode &inode) {
  return join(inode_type(inode) == MODE_REGULAR ? u32(inode.size_high) : 0, inode.size);
}

u64 ext4fs_bg_get_block_id(const ext2_block_group &group) { return join(group.block_id_high, group.block_id); }
u64 ext4fs_bg_get_inode_id(const ext2_block_group &group) { return join(group.inode_id_high, group.inode_id); }
u64 ext4fs_bg_get_inode_table_id(const ext2_block_group &group) {
  return join(group.inode_table_id_high, group.inode_table_id);
}

}  // namespace tarn
