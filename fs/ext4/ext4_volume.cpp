// Recognises a volume, and reads its group descriptors, inodes and blocks, from the journal if it has newer versions.
#include "ext4_volume.h"

#include <algorithm>

#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "fs/ext4/journal/ext4_journal_replay.h"
#include "fs/fs_types.h"

namespace tarn {

namespace {

constexpr lbaint_t SMALLEST_PARTITION = 1024;  // in device blocks
constexpr u32 LARGEST_BLOCK_SHIFT = 6;         // 64 KiB

constexpr u64 join(u32 high, u32 low) { return u64(high) << 32 | low; }

bool is_power_of(u32 base, u32 number) {
  while (number > 1 && number % base == 0) number /= base;
  return number == 1;
}

}  // namespace

// Reads the sizes from the superblock and checks them.
int ext_filesystem::take_geometry() {
  if (sb.magic != EXT2_MAGIC || sb.log2_block_size > LARGEST_BLOCK_SHIFT) return -ENODATA;
  bool first_revision = sb.revision_level == 0;
  bool wide = !first_revision && sb.feature_incompat & INCOMPAT_64BIT;
  blksz = 1024u << sb.log2_block_size;
  sect_perblk = u32(blksz / dev_desc->blksz);
  gdtable_blkno = EXT2_SUPERBLOCK_OFFSET / blksz + 1;
  inodesz = first_revision ? 128 : u32(sb.inode_size);
  gdsize = wide ? u16(sb.descriptor_size) : 32;
  total_blocks = join(wide ? u32(sb.total_blocks_high) : 0, sb.total_blocks);
  if (!sect_perblk || !sb.inodes_per_group || !sb.blocks_per_group) return -ENODATA;
  if (inodesz < sizeof(ext2_inode) || inodesz > blksz || gdsize < 32 || gdsize > blksz) return -ENODATA;
  if (total_blocks <= sb.first_data_block) return -ENODATA;
  u64 groups = (total_blocks - sb.first_data_block + sb.blocks_per_group - 1) / sb.blocks_per_group;
  no_blkgrp = u32(groups);
  return groups == no_blkgrp ? 0 : -ENODATA;
}

int ext_filesystem::load() {
  if (!fs_devread(dev_desc, &partition, 0, EXT2_SUPERBLOCK_OFFSET, EXT2_SUPERBLOCK_SIZE, &sb)) return -EIO;
  if (int error = take_geometry()) return error;
  if (sb.feature_incompat & INCOMPAT_RECOVER) {
    // The last system was interrupted, and much of what it wrote is only in the journal. Find these blocks, so that
    // they can be read from there without changing the volume.
    GrowingArray<JournaledBlock> found = list_journaled_blocks(*this);
    if (read_failed) return -EIO;
    descriptors.buf.reset();
    inodes.buf.reset();
    journaled = std::move(found);
    // The superblock may be among them: if the volume was growing, only the journal has its new size. But whether there
    // were errors, and that the journal is in use, may only be marked in the superblock that was read first.
    const u16 errors = sb.fs_state & FS_STATE_ERRORS;
    u64 block = EXT2_SUPERBLOCK_OFFSET / blksz, offset = EXT2_SUPERBLOCK_OFFSET % blksz;
    if (!read_blocks(block, offset, EXT2_SUPERBLOCK_SIZE, &sb) || take_geometry()) return -EIO;
    sb.fs_state = sb.fs_state | errors;
    sb.feature_incompat = sb.feature_incompat | INCOMPAT_RECOVER;
  }
  ext2_inode root;
  if (!read_inode(EXT2_ROOT_INODE, &root)) return -EIO;
  return inode_type(root) == MODE_DIRECTORY ? 0 : -ENODATA;
}

int ext_filesystem::mount(blk_desc *device, const disk_partition &partition) {
  if (!device || partition.size < SMALLEST_PARTITION) return -ENODATA;
  ext_filesystem fresh{};
  fresh.dev_desc = device;
  fresh.partition = partition;
  if (int error = fresh.load()) return error;
  *this = std::move(fresh);
  return 0;
}

// Reads a block through one of the caches. Returns null on failure.
const u8 *ext_filesystem::cached_block(ext_block_cache &cache, u64 block) {
  if (cache.buf && cache.block == block) return cache.buf.get();
  if (!cache.buf) cache.buf = dma_buffer(blksz);
  if (!cache.buf) return nullptr;
  cache.block = block;
  if (!read_block(block, cache.buf.get())) cache.buf.reset();
  return cache.buf.get();
}

bool ext_filesystem::group_holds_superblock(u32 index) const {
  if (!index) return true;
  if (sb.feature_compatibility & COMPAT_SPARSE_SUPER2)
    return index == sb.backup_groups[0] || index == sb.backup_groups[1];
  if (!(sb.feature_ro_compat & RO_COMPAT_SPARSE_SUPER)) return true;
  return is_power_of(3, index) || is_power_of(5, index) || is_power_of(7, index);
}

// If a volume has outgrown the space for descriptors after its superblock, each further block of descriptors is in the
// first group that it describes.
u64 ext_filesystem::descriptor_block(u32 number) const {
  bool together = !number || !(sb.feature_incompat & INCOMPAT_META_BG) || number < sb.first_meta_block_group;
  if (together) return gdtable_blkno + number;
  u32 group = number * (blksz / gdsize);
  return start_of_group(group) + group_holds_superblock(group);
}

bool ext_filesystem::read_group(u32 index, ext2_block_group *group) {
  u32 per_block = blksz / gdsize;
  const u8 *table = cached_block(descriptors, descriptor_block(index / per_block));
  if (!table) return false;
  *group = {};
  memcpy(static_cast<void *>(group), table + index % per_block * gdsize, std::min<size_t>(gdsize, sizeof *group));
  return true;
}

bool ext_filesystem::read_in_place(u64 block, u64 offset, u64 length, void *buffer) const {
  if (block >= total_blocks || block * sect_perblk >= partition.size) return false;
  bool good = fs_devread(dev_desc, &partition, block * sect_perblk, offset, length, buffer);
  read_failed |= !good;
  return good;
}

// Reads part of one block from its copy in the journal.
bool ext_filesystem::read_copy(const JournaledBlock &journaled, u64 offset, u64 length, u8 *buffer) const {
  if (!read_in_place(journaled.copy, offset, length, buffer)) return false;
  be32 magic = JBD2_MAGIC;
  if (journaled.escaped && offset < sizeof magic) {
    memcpy(buffer, reinterpret_cast<u8 *>(&magic) + offset, std::min<u64>(length, sizeof magic - offset));
  }
  return true;
}

bool ext_filesystem::read_blocks(u64 block, u64 offset, u64 length, void *buffer) const {
  if (journaled.empty()) return read_in_place(block, offset, length, buffer);
  u8 *out = static_cast<u8 *>(buffer);
  u64 size = blksz;
  for (u64 piece; length; out += piece, length -= piece, offset += piece) {
    block += offset / size;
    offset %= size;
    const JournaledBlock *next = std::ranges::lower_bound(journaled, block, {}, &JournaledBlock::block);
    bool here = next != journaled.end() && next->block == block;
    u64 blocks = here || next == journaled.end() ? 1 : next->block - block;
    piece = next == journaled.end() ? length : std::min(length, blocks * size - offset);
    if (!(here ? read_copy(*next, offset, piece, out) : read_in_place(block, offset, piece, out))) return false;
  }
  return true;
}

bool ext_filesystem::find_inode(u32 ino, InodePlace *place) {
  if (!ino || (ino - 1) / sb.inodes_per_group >= no_blkgrp) return false;
  ext2_block_group group;
  if (!read_group((ino - 1) / sb.inodes_per_group, &group)) return false;
  u32 index = (ino - 1) % sb.inodes_per_group, per_block = blksz / inodesz;
  *place = {ext4fs_bg_get_inode_table_id(group) + index / per_block, index % per_block * inodesz};
  return true;
}

bool ext_filesystem::read_inode(u32 ino, ext2_inode *inode) {
  InodePlace place;
  if (!find_inode(ino, &place)) return false;
  const u8 *table = cached_block(inodes, place.block);
  if (table) memcpy(static_cast<void *>(inode), table + place.offset, sizeof *inode);
  return table;
}

// In directories, `size_high` used to have another meaning.
u64 inode_size(const ext2_inode &inode) {
  return join(inode_type(inode) == MODE_REGULAR ? u32(inode.size_high) : 0, inode.size);
}

u64 ext4fs_bg_get_block_id(const ext2_block_group &group) { return join(group.block_id_high, group.block_id); }
u64 ext4fs_bg_get_inode_id(const ext2_block_group &group) { return join(group.inode_id_high, group.inode_id); }
u64 ext4fs_bg_get_inode_table_id(const ext2_block_group &group) {
  return join(group.inode_table_id_high, group.inode_table_id);
}

}  // namespace tarn
