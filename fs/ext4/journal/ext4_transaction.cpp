// Collects changed blocks and writes them, with or without a journal.
#include "ext4_transaction.h"

#include <algorithm>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"

namespace tarn {

bool put_ext4(const ext_filesystem &fs, u64 off, const void *buf, u64 size) {
  const disk_partition &partition = fs.partition;
  u64 unit = fs.dev_desc->blksz, sectors = partition.size * partition.blksz / unit;
  if (off > sectors * unit || size > sectors * unit - off) {
    printf("part_offset is %llu\n", (unsigned long long)partition.start);
    printf("total_sector is %llu\n", (unsigned long long)sectors);
    puts("error: overflow occurs\n");
    return false;
  }
  const u8 *data = static_cast<const u8 *>(buf);
  lbaint_t sector = partition.start + off / unit;

  // Writes part of a device block, and keeps the rest of it.
  auto patch = [&](u64 start, u64 length) {
    BlockBuffer block{unit};
    if (!block || blk_dread(fs.dev_desc, sector, 1, block.data) != 1) return false;
    memcpy(block.data + start, data, length);
    return blk_dwrite(fs.dev_desc, sector, 1, block.data) == 1;
  };
  if (u64 start = off % unit) {
    u64 length = std::min(size, unit - start);
    if (!patch(start, length)) return false;
    data += length;
    size -= length;
    sector++;
  }
  if (u64 whole = size / unit) {
    if (blk_dwrite(fs.dev_desc, sector, whole, data) != whole) return false;
    data += whole * unit;
    size -= whole * unit;
    sector += whole;
  }
  return !size || patch(0, size);
}

Transaction::~Transaction() {
  while (Change *change = first_) {
    first_ = change->next;
    change->~Change();
    tarn::free(change);
  }
}

u8 *Transaction::edit(u64 block) {
  for (Change *change = first_; change; change = change->next) {
    if (change->block == block) return change->content.data;
  }
  BlockBuffer content{fs_.blksz};
  auto change = HeapPtr<u8>::zeroed(sizeof(Change));
  if (!content || !change) {
    puts("No memory\n");
    return nullptr;
  }
  if (!fs_.read_block(block, content.data)) return nullptr;
  Change *added = new (change.release()) Change{block, std::move(content), nullptr};
  (last_ ? last_->next : first_) = added;
  last_ = added;
  count_++;
  return added->content.data;
}

ext2_sblock *Transaction::superblock() {
  u8 *block = edit(fs_.sb.first_data_block);
  return block ? reinterpret_cast<ext2_sblock *>(block + EXT2_SUPERBLOCK_OFFSET % fs_.blksz) : nullptr;
}

ext2_inode *Transaction::inode(u32 ino) {
  InodePlace place;
  u8 *block = fs_.find_inode(ino, &place) ? edit(place.block) : nullptr;
  return block ? reinterpret_cast<ext2_inode *>(block + place.offset) : nullptr;
}

bool Transaction::write_in_place() {
  for (Change *change = first_; change; change = change->next) {
    if (!put_block(fs_, change->block, change->content.data)) return false;
  }
  return true;
}

bool Transaction::ext4fs_update() {
  ext2_sblock *sb = superblock();
  if (!sb) return false;
  if (!journal_.exists()) {
    // Without a journal, a power cut can leave the volume inconsistent: the cleared flag then makes the next system
    // check it.
    sb->fs_state = sb->fs_state & ~FS_STATE_CLEAN;
    if (!write_in_place()) return false;
    sb->fs_state = sb->fs_state | FS_STATE_CLEAN;
    return put_ext4(fs_, EXT2_SUPERBLOCK_OFFSET, sb, sizeof *sb);
  }
  if (count_ > journal_.capacity()) {
    puts("The journal is too small for this change.\n");
    return false;
  }
  auto blocks = HeapPtr<u64>::zeroed(count_);
  if (!blocks) return false;
  size_t count = 0;
  for (Change *change = first_; change; change = change->next) blocks[count++] = change->block;
  if (!journal_.keep(blocks.get(), count)) return false;
  sb->feature_incompat = sb->feature_incompat | INCOMPAT_RECOVER;
  if (!write_in_place() || !journal_.finish()) return false;
  sb->feature_incompat = sb->feature_incompat & ~INCOMPAT_RECOVER;
  return put_ext4(fs_, EXT2_SUPERBLOCK_OFFSET, sb, sizeof *sb);
}

}  // namespace tarn
