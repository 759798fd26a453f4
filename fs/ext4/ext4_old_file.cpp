// Releases the blocks, attributes and name of a file that is replaced or removed.
#include "ext4_old_file.h"

#include "common/console/console.h"
#include "lib/error_codes.h"

namespace tarn {

// Device nodes and short links store something else in place of the block map.
template <class Visit>
bool OldFile::for_each_block_range(Visit visit) {
  bool has_blocks =
      inode_type(inode_) == MODE_REGULAR || (inode_type(inode_) == MODE_SYMLINK && !is_short_symlink(inode_));
  return !has_blocks || !for_each_run(fs_, inode_, 0, ALL_BLOCKS, [&](const BlockRun &run) {
    return run.kind == BlockRun::HOLE || visit(BlockRange{run.block, run.count}) ? 0 : -EIO;
  });
}

bool OldFile::open(Allocation &allocation, u32 ino) {
  if (!fs_.read_inode(ino, &inode_)) return false;
  if (inode_type(inode_) == MODE_DIRECTORY) {
    puts("It is a Directory\n");
    return false;
  }
  if (!inode_.nlinks || ino < fs_.sb.first_inode) {
    puts("The file is damaged, not writing.\n");
    return false;
  }
  ino_ = ino;
  if (!has_one_name()) return true;
  return for_each_block_range([&](BlockRange range) {
    // In a map with a loop, the count would exceed the size of the volume.
    blocks_ += range.count;
    if (blocks_ <= fs_.total_blocks) return allocation.are_in_use(range);
    puts("The file is damaged, not writing.\n");
    return false;
  });
}

bool OldFile::replace(Transaction &transaction, Allocation &allocation) {
  puts("file found, deleting\n");
  if (has_one_name()) {
    return for_each_block_range([&](BlockRange range) { return allocation.release_blocks(range); }) &&
           release_attributes(transaction, allocation) && leave_orphans(transaction);
  }
  ext2_inode *inode = transaction.inode(ino_);
  if (inode) inode->nlinks = inode->nlinks - 1;
  return inode;
}

bool OldFile::remove(Transaction &transaction, Allocation &allocation) {
  if (!replace(transaction, allocation)) return false;
  if (!has_one_name()) return true;
  ext2_inode *inode = transaction.inode(ino_);
  if (inode) memset(static_cast<void *>(inode), 0, fs_.inodesz);
  return inode && allocation.release_inode(ino_);
}

bool OldFile::release_attributes(Transaction &transaction, Allocation &allocation) {
  u64 block = u64(inode_.acl_high) << 32 | inode_.acl;
  if (!block) return true;
  if (!allocation.are_in_use({block, 1})) return false;
  auto *header = reinterpret_cast<ext4_xattr_header *>(transaction.edit(block));
  if (!header) return false;
  if (header->h_magic != XATTR_MAGIC || !header->h_refcount) {
    puts("The file is damaged, not writing.\n");
    return false;
  }
  header->h_refcount = header->h_refcount - 1;
  return header->h_refcount || allocation.release_blocks({block, 1});
}

// Takes the file off the list of orphans. It is there if another system was interrupted while truncating it: that
// system would continue to truncate it at its next start.
bool OldFile::leave_orphans(Transaction &transaction) {
  u32 next = fs_.sb.last_orphan;
  for (u32 before = 0, left = fs_.sb.total_inodes; next && left; left--) {
    ext2_inode inode;
    if (next != ino_) {
      if (!fs_.read_inode(next, &inode)) return false;
      before = next;
      next = inode.dtime;
      continue;
    }
    if (!before) {
      transaction.superblock()->last_orphan = inode_.dtime;
      return true;
    }
    ext2_inode *place = transaction.inode(before);
    if (place) place->dtime = inode_.dtime;
    return place;
  }
  return true;
}

}  // namespace tarn
