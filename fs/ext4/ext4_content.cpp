// Writes the data of a new file and the tables of its block numbers.
#include "ext4_content.h"

#include <algorithm>

#include "common/console/console.h"

namespace tarn {

NewContent::NewContent(const ext_filesystem &fs, ByteView content) : fs_{fs}, content_{content} {
  u64 size = fs_.blksz, per_table = size / 4;
  data_blocks_ = (content.size() + size - 1) / size;
  u64 rest = data_blocks_ > DIRECT_BLOCKS ? data_blocks_ - DIRECT_BLOCKS : 0;
  u64 below = per_table;  // data blocks that a tree of this many levels can map
  for (u32 levels = 1; rest && levels <= 3; levels++, below *= per_table) {
    u64 covered = std::min(rest, below);
    for (u64 tables = covered, level = 0; level < levels; level++) {
      tables = (tables + per_table - 1) / per_table;
      table_blocks_ += tables;
    }
    rest -= covered;
  }
  if (rest) data_blocks_ = ~0ull / 2;  // no inode can map so many
}

bool NewContent::write(Allocation &allocation, ext2_inode *inode) {
  allocation_ = &allocation;
  left_ = data_blocks_;
  inode->blockcnt = u32(blocks() * (fs_.blksz / 512));
  datablocks &blocks = inode->b.blocks;
  if (!fill(blocks.dir_blocks, DIRECT_BLOCKS, 0) || !fill(&blocks.indir_block, 1, 1) ||
      !fill(&blocks.double_indir_block, 1, 2) || !fill(&blocks.triple_indir_block, 1, 3)) {
    puts("Error in copying content\n");
    return false;
  }
  return true;
}

bool NewContent::fill(le32 *entries, u32 count, u32 level) {
  for (; count && left_; count--) {
    u32 block = next_block(level);
    if (!block) return false;
    *entries++ = block;
  }
  return true;
}

u32 NewContent::next_block(u32 level) {
  if (!level) return next_data();
  u32 size = fs_.blksz;
  BlockRange place = allocation_->ext4fs_get_new_blocks(1);
  BlockBuffer table{size};
  if (!place.count || !table) return 0;
  memset(table.data, 0, size);
  bool written =
      fill(reinterpret_cast<le32 *>(table.data), size / 4, level - 1) && put_block(fs_, place.start, table.data);
  return written ? u32(place.start) : 0;
}

// Writes as many contiguous blocks at once as the volume can provide, and returns their numbers one by one.
u32 NewContent::next_data() {
  if (!written_.count) {
    u32 size = fs_.blksz;
    written_ = allocation_->ext4fs_get_new_blocks(left_);
    if (!written_.count) return 0;
    u64 length = std::min<u64>(written_.count * size, content_.size()), tail = length % size;
    if (!put_ext4(fs_, written_.start * size, content_.data(), length - tail)) return 0;
    if (tail) {
      BlockBuffer last{size};
      if (!last) return 0;
      memset(last.data, 0, size);
      memcpy(last.data, content_.data() + length - tail, tail);
      if (!put_block(fs_, written_.start + written_.count - 1, last.data)) return 0;
    }
    content_ = content_.subspan(length);
  }
  left_--;
  written_.count--;
  return u32(written_.start++);
}

}  // namespace tarn
