// Allocates and releases blocks and inodes in the bitmaps, after checking that the group's structures are consistent.
#include "ext4_allocation.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"

namespace tarn {

namespace {

// Hands out and takes back blocks and inodes by changing bits in bitmaps that are edited inside a
// transaction. open() must come first: it loads the group descriptors into memory and sums their
// free counts. The other operations get a bitmap from block_bitmap() or inode_bitmap(), which
// compare it with its descriptor on first use, and pass each gain or loss to change_group(), which
// adjusts the descriptor in memory and the totals. close() comes last, and puts the changed
// descriptors and the totals into the transaction.
constexpr u8 BLOCKS_VERIFIED = 1, INODES_VERIFIED = 2, CHANGED = 4;

// New files are mapped by 32-bit block numbers.
constexpr u64 HIGHEST_BLOCK = ~0u;

bool test_bit(const u8 *bitmap, u32 bit) { return bitmap[bit / 8] >> bit % 8 & 1; }
void set_bit(u8 *bitmap, u32 bit) { bitmap[bit / 8] |= 1 << bit % 8; }
void clear_bit(u8 *bitmap, u32 bit) { bitmap[bit / 8] &= ~(1 << bit % 8); }

// Sets single bits up to a byte boundary, then whole bytes, then the remaining bits. For 5 to 27,
// these are bits 5 to 7, two bytes for 8 to 23, and bits 24 to 26.
void set_bits(u8 *bitmap, u32 first, u32 end) {
  for (; first < end && first % 8; first++) set_bit(bitmap, first);
  if (u32 whole = (end - first) / 8; first < end && whole) {
    memset(bitmap + first / 8, 0xff, whole);
    first += whole * 8;
  }
  for (; first < end; first++) set_bit(bitmap, first);
}

bool all_set(const u8 *bitmap, u32 first, u32 end) {
  while (first < end) {
    if (first % 8 == 0 && end - first >= 8 && bitmap[first / 8] == 0xff) first += 8;
    else if (test_bit(bitmap, first)) first++;
    else return false;
  }
  return true;
}

// Returns `end` if there is none.
u32 find_clear(const u8 *bitmap, u32 first, u32 end) {
  while (first < end) {
    // This may step past `end` inside the last byte, which is why the function returns `end`
    // rather than `first` when it finds nothing.
    if (first % 8 == 0 && bitmap[first / 8] == 0xff) first += 8;
    else if (test_bit(bitmap, first)) first++;
    else return first;
  }
  return end;
}

u32 count_clear(const u8 *bitmap, u32 end) {
  u32 count = 0;
  for (u32 i = 0; i < end / 8; i++) count += 8 - u32(std::popcount(bitmap[i]));
  for (u32 bit = end / 8 * 8; bit < end; bit++) count += !test_bit(bitmap, bit);
  return count;
}

u32 free_blocks_of(const ext2_block_group &group) { return u32(group.free_blocks_high) << 16 | group.free_blocks; }
u32 free_inodes_of(const ext2_block_group &group) { return u32(group.free_inodes_high) << 16 | group.free_inodes; }

}  // namespace

u64 Allocation::inode_table_blocks() const {
  return (u64(fs_.sb.inodes_per_group) * fs_.inodesz + fs_.blksz - 1) / fs_.blksz;
}

// The checksum covers the volume's ID, the group number in little-endian order, and the descriptor
// without the checksum field itself.
u16 Allocation::ext4fs_checksum_update(u32 index, const u8 *descriptor) const {
  constexpr u32 before_checksum = offsetof(ext2_block_group, bg_checksum), behind_checksum = before_checksum + 2;
  if (!has_checksums()) return 0;
  le32 number = index;
  u16 crc = crc16(0xffff, fs_.sb.unique_id, sizeof(ext2_sblock::unique_id));
  crc = crc16(crc, &number, sizeof number);
  crc = crc16(crc, descriptor, before_checksum);
  return crc16(crc, descriptor + behind_checksum, fs_.gdsize - behind_checksum);
}

// Returns false so that callers can report and fail in one statement; where a number is expected,
// this becomes 0.
bool Allocation::damaged(u32 index) {
  printf("Block group %u is damaged, not writing.\n", index);
  return false;
}

// Returns a copy. Fields that a smaller descriptor lacks, such as the high halves of the counts,
// stay zero.
ext2_block_group Allocation::read_group(u32 index) {
  ext2_block_group result{};
  memcpy(static_cast<void *>(&result), group(index), std::min<size_t>(fs_.gdsize, sizeof result));
  return result;
}

bool Allocation::open() {
  descriptors_ = BlockBuffer{table_blocks() * fs_.blksz};
  verified_ = HeapPtr<u8>::zeroed(fs_.no_blkgrp);
  if (!descriptors_ || !verified_ || !transaction_.superblock() ||
      !fs_.read_blocks(fs_.gdtable_blkno, 0, table_blocks() * fs_.blksz, descriptors_.data)) {
    puts("Error in getting the block group descriptor table\n");
    return false;
  }
  for (u32 i = 0; i < fs_.no_blkgrp; i++) {
    ext2_block_group group = read_group(i);
    if (free_blocks_of(group) > blocks_in(i) || free_inodes_of(group) > fs_.sb.inodes_per_group) return damaged(i);
    free_blocks_ += free_blocks_of(group);
    free_inodes_ += free_inodes_of(group);
  }
  return true;
}

void Allocation::change_group(u32 index, s64 free_blocks, s64 free_inodes) {
  ext2_block_group copy = read_group(index);
  u32 blocks = u32(free_blocks_of(copy) + free_blocks), inodes = u32(free_inodes_of(copy) + free_inodes);
  ext2_block_group &target = *group(index);
  target.free_blocks = u16(blocks);
  target.free_inodes = u16(inodes);
  // In a small descriptor there is no room for the high halves: writing them would change the next
  // descriptor in the table.
  if (wide_groups()) {
    target.free_blocks_high = u16(blocks >> 16);
    target.free_inodes_high = u16(inodes >> 16);
  }
  // A negative change wraps around as an unsigned number, so that adding it subtracts: adding
  // u64(-3) lowers the total by 3.
  free_blocks_ += u64(free_blocks);
  free_inodes_ += u64(free_inodes);
  verified_[index] |= CHANGED;
}

bool Allocation::close() {
  for (u32 i = 0; i < fs_.no_blkgrp; i++) {
    if (!(verified_[i] & CHANGED)) continue;
    u8 *descriptor = reinterpret_cast<u8 *>(group(i));
    // The checksum must be computed after the last change to the descriptor, and before the copy
    // into the transaction's block.
    group(i)->bg_checksum = ext4fs_checksum_update(i, descriptor);
    u32 per_block = fs_.blksz / fs_.gdsize;
    // With blocks of 4096 bytes and descriptors of 64, a block holds 64 of them: group 70 is in
    // the table's second block, at byte 6 * 64 = 384.
    u8 *block = transaction_.edit(fs_.gdtable_blkno + i / per_block);
    if (!block) return false;
    memcpy(block + i % per_block * fs_.gdsize, descriptor, fs_.gdsize);
  }
  ext2_sblock &sb = *transaction_.superblock();
  // These totals started as the sums over all groups in open(), so they replace whatever the
  // superblock said before.
  sb.free_blocks = u32(free_blocks_);
  if (fs_.sb.feature_incompat & INCOMPAT_64BIT) sb.free_blocks_high = u32(free_blocks_ >> 32);
  sb.free_inodes = u32(free_inodes_);
  return true;
}

u32 Allocation::blocks_in(u32 index) const {
  return u32(std::min<u64>(fs_.sb.blocks_per_group, fs_.total_blocks - fs_.start_of_group(index)));
}

// Calls visit(first bit, end) for the blocks of a group that hold the file system's own structures, until it returns
// false.
template <class Visit>
bool Allocation::for_each_own_range(u32 index, Visit visit) {
  // Ranges are clipped to the group and passed on as bit numbers; those entirely outside count as
  // visited. If the group starts at block 32768, an inode table of 512 blocks at 32800 becomes
  // bits 32 to 544.
  u64 start = fs_.start_of_group(index), end = start + blocks_in(index);
  auto visit_part = [&](u64 first, u64 count) {
    u64 last = std::min(first + count, end);
    first = std::max(first, start);
    return first >= last || visit(u32(first - start), u32(last - start));
  };
  if (fs_.group_holds_superblock(index) && !visit_part(start, 1 + table_blocks() + fs_.sb.reserved_gdt_blocks))
    return false;
  // With flex_bg, one group may hold the structures of several.
  for (u32 i = 0; i < fs_.no_blkgrp; i++) {
    ext2_block_group group = read_group(i);
    if (!visit_part(ext4fs_bg_get_block_id(group), 1) || !visit_part(ext4fs_bg_get_inode_id(group), 1) ||
        !visit_part(ext4fs_bg_get_inode_table_id(group), inode_table_blocks())) {
      return false;
    }
  }
  return true;
}

// Checks the bitmap against the rest of the volume: allocating from a wrong one would destroy other files.
bool Allocation::verify_blocks(u32 index, u8 *bitmap) {
  ext2_block_group group = read_group(index);
  // This has to happen before the first change to the descriptor, because the stored checksum is
  // not renewed until close(). block_bitmap() ensures that by verifying a group before it hands
  // out the bitmap.
  if (has_checksums() &&
      group.bg_checksum != ext4fs_checksum_update(index, reinterpret_cast<u8 *>(this->group(index)))) {
    return damaged(index);
  }
  u32 blocks = blocks_in(index);
  // The bitmap on disk has no meaning yet, so it is built here: everything is free except the file
  // system's own structures and the bits behind the group's last block. Clearing the flag makes
  // the new bitmap count from now on.
  if (has_checksums() && group.bg_flags & BG_BLOCK_UNINIT) {
    memset(bitmap, 0, fs_.blksz);
    set_bits(bitmap, blocks, fs_.blksz * 8);
    (void)for_each_own_range(index, [&](u32 first, u32 end) {  // the visitor always returns true
      set_bits(bitmap, first, end);
      return true;
    });
    this->group(index)->bg_flags = group.bg_flags & ~BG_BLOCK_UNINIT;
    verified_[index] |= CHANGED;
  }
  // A bitmap built just above has to pass this test as well.
  bool sound = for_each_own_range(index, [&](u32 first, u32 end) { return all_set(bitmap, first, end); });
  return sound && count_clear(bitmap, blocks) == free_blocks_of(group) ? true : damaged(index);
}

u8 *Allocation::block_bitmap(u32 index) {
  u8 *bitmap = transaction_.edit(ext4fs_bg_get_block_id(read_group(index)));
  if (!bitmap || verified_[index] & BLOCKS_VERIFIED) return bitmap;
  if (!verify_blocks(index, bitmap)) return nullptr;
  verified_[index] |= BLOCKS_VERIFIED;
  schedule();
  return bitmap;
}

u8 *Allocation::inode_bitmap(u32 index) {
  // This also verifies the descriptor's checksum, and initialises the block bitmap, which a group with files must have.
  if (!block_bitmap(index)) return nullptr;
  // Read this only after block_bitmap(), which may clear BG_BLOCK_UNINIT: the flags are written
  // back from this copy below, and an older one would set that flag again.
  ext2_block_group group = read_group(index);
  u8 *bitmap = transaction_.edit(ext4fs_bg_get_inode_id(group));
  if (!bitmap || verified_[index] & INODES_VERIFIED) return bitmap;
  u32 inodes = fs_.sb.inodes_per_group;
  if (has_checksums() && group.bg_flags & BG_INODE_UNINIT) {
    memset(bitmap, 0, fs_.blksz);
    set_bits(bitmap, inodes, fs_.blksz * 8);
    this->group(index)->bg_flags = group.bg_flags & ~BG_INODE_UNINIT;
    verified_[index] |= CHANGED;
  }
  if (count_clear(bitmap, inodes) != free_inodes_of(group)) {
    damaged(index);
    return nullptr;
  }
  verified_[index] |= INODES_VERIFIED;
  return bitmap;
}

BlockRange Allocation::ext4fs_get_new_blocks(u64 wanted) {
  u64 end_of_volume = std::min(fs_.total_blocks, HIGHEST_BLOCK);
  // The first data block may be 1 rather than 0, and the subtraction below would wrap around for a
  // smaller block number.
  next_block_ = std::max<u64>(next_block_, fs_.sb.first_data_block);
  while (next_block_ < end_of_volume) {
    u32 index = u32((next_block_ - fs_.sb.first_data_block) / fs_.sb.blocks_per_group);
    u64 start = fs_.start_of_group(index);
    u32 end = u32(std::min(start + blocks_in(index), end_of_volume) - start);
    // Full groups are skipped without loading or verifying their bitmaps.
    if (free_blocks_of(read_group(index))) {
      u8 *bitmap = block_bitmap(index);
      if (!bitmap) return {};
      // The run ends at the first used block, at `wanted` blocks or at the end of the group, so
      // callers must be ready to get less. If the group starts at 32768 and only bits 100 to 103
      // are free, a request for 10 returns 4 blocks from 32868.
      u32 first = find_clear(bitmap, u32(next_block_ - start), end), last = first;
      while (last < end && last - first < wanted && !test_bit(bitmap, last)) last++;
      if (first < last) {
        set_bits(bitmap, first, last);
        change_group(index, -s64(last - first), 0);
        next_block_ = start + last;
        return {start + first, last - first};
      }
    }
    next_block_ = start + fs_.sb.blocks_per_group;
  }
  return {};
}

u32 Allocation::ext4fs_get_new_inode_no() {
  u32 per_group = fs_.sb.inodes_per_group;
  for (u32 index = 0; index < fs_.no_blkgrp; index++) {
    if (!free_inodes_of(read_group(index))) continue;
    u8 *bitmap = inode_bitmap(index);
    if (!bitmap) return 0;
    // A clear bit must exist, since inode_bitmap() has matched the bitmap with a free count that
    // isn't 0. Inode numbers start at 1: with 8192 per group, bit 5 of group 2 is inode 16390.
    u32 bit = find_clear(bitmap, 0, per_group), ino = index * per_group + bit + 1;
    // Inodes below first_inode are reserved and must be marked as used, so a free one means
    // damage.
    if (ino < fs_.sb.first_inode) return damaged(index);
    set_bit(bitmap, bit);
    change_group(index, 0, -1);
    ext2_block_group copy = read_group(index);
    u32 unused = u32(copy.bg_itable_unused_high) << 16 | copy.bg_itable_unused, behind = per_group - bit - 1;
    // The descriptor counts the inodes at the end of the table that were never used, which
    // checking tools may skip. The new inode must not be among them: with 8192 per group, taking
    // bit 100 leaves at most 8091.
    if (has_checksums() && unused > behind) {
      group(index)->bg_itable_unused = u16(behind);
      if (wide_groups()) group(index)->bg_itable_unused_high = u16(behind >> 16);
    }
    return ino;
  }
  return 0;
}

template <class Visit>
bool Allocation::for_each_part(BlockRange range, Visit visit) {
  // Comparing the count with what is left of the volume avoids a sum that could overflow.
  if (range.start < fs_.sb.first_data_block || range.start >= fs_.total_blocks ||
      range.count > fs_.total_blocks - range.start) {
    puts("The file is damaged, not writing.\n");
    return false;
  }
  while (range.count) {
    u32 index = u32((range.start - fs_.sb.first_data_block) / fs_.sb.blocks_per_group);
    u32 first = u32(range.start - fs_.start_of_group(index));
    // With 32768 blocks per group and a first data block of 0, 20 blocks from 32760 are split into
    // bits 32760 to 32768 of group 0 and 0 to 12 of group 1. If a later part fails, changes to
    // earlier ones are not undone.
    u32 end = u32(std::min<u64>(first + range.count, blocks_in(index)));
    u8 *bitmap = block_bitmap(index);
    if (!bitmap || !visit(index, bitmap, first, end)) return false;
    range.start += end - first;
    range.count -= end - first;
  }
  return true;
}

bool Allocation::are_in_use(BlockRange range) {
  return for_each_part(range, [&](u32 index, const u8 *bitmap, u32 first, u32 end) {
    // True if none of the file system's own ranges overlaps this part.
    bool foreign = for_each_own_range(index, [&](u32 from, u32 to) { return to <= first || from >= end; });
    return (foreign && all_set(bitmap, first, end)) || damaged(index);
  });
}

bool Allocation::release_blocks(BlockRange range) {
  // Moving the search position to the end of the volume makes ext4fs_get_new_blocks() return an
  // empty range from here on.
  next_block_ = fs_.total_blocks;
  return for_each_part(range, [&](u32 index, u8 *bitmap, u32 first, u32 end) {
    // A block that is already free was mapped twice: that is damage, too.
    if (!all_set(bitmap, first, end)) return damaged(index);
    for (u32 bit = first; bit < end; bit++) clear_bit(bitmap, bit);
    change_group(index, end - first, 0);
    return true;
  });
}

bool Allocation::release_inode(u32 ino) {
  // Reverses the numbering of ext4fs_get_new_inode_no(): 16390 leads back to group 2, bit 5. `ino`
  // must be a number from 1 up to the volume's last inode, because it selects the group.
  u32 index = (ino - 1) / fs_.sb.inodes_per_group, bit = (ino - 1) % fs_.sb.inodes_per_group;
  u8 *bitmap = inode_bitmap(index);
  if (!bitmap) return false;
  if (ino < fs_.sb.first_inode || !test_bit(bitmap, bit)) return damaged(index);
  clear_bit(bitmap, bit);
  change_group(index, 0, 1);
  return true;
}

}  // namespace tarn
