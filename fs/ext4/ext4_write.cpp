// Writes a file step by step, and decides which volumes can be written to.
#include "ext4_write.h"

#include <algorithm>

#include "common/console/console.h"
#include "ext4_content.h"
#include "ext4_old_file.h"
#include "ext4_parent.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

// As mke2fs calls them: filetype, needs_recovery, extent, 64bit, flex_bg, encrypt.
constexpr u32 WRITABLE_INCOMPAT = 0x102c6;
// sparse_super, large_file, huge_file, uninit_bg, dir_nlink, extra_isize, verity.
constexpr u32 WRITABLE_RO_COMPAT = 0x807b;
constexpr u16 NEW_FILE_MODE = 0x81ed, NEW_LINK_MODE = 0xa1ff;

// Other features change the format of the structures that are written here.
bool is_writable(const ext_filesystem &fs) {
  const ext2_sblock &sb = fs.sb;
  if (sb.feature_ro_compat & RO_COMPAT_METADATA_CSUM) {
    puts("Unsupported feature metadata_csum found, not writing.\n");
    return false;
  }
  // Each group's bitmaps must fit into one block each: with 4096-byte blocks, a group has at most
  // 32768 blocks and as many inodes. The first data block is 1 for 1024-byte blocks and 0
  // otherwise, and the volume must not extend past its partition.
  bool usual_layout = sb.blocks_per_group <= fs.blksz * 8 && sb.inodes_per_group <= fs.blksz * 8 &&
                      sb.first_data_block == (fs.blksz == 1024) &&
                      fs.total_blocks <= fs.partition.size * fs.partition.blksz / fs.blksz;
  // One bit outside the masks is enough to refuse, so a feature that this code doesn't know is
  // refused too.
  if (sb.feature_incompat & ~WRITABLE_INCOMPAT || sb.feature_ro_compat & ~WRITABLE_RO_COMPAT || !usual_layout) {
    puts("Unsupported feature found, not writing.\n");
    return false;
  }
  // With a journal, replay() can make the volume consistent, so the clean flag matters only
  // without one. Recorded errors rule out writing in both cases.
  bool reliable = sb.feature_compatibility & COMPAT_HAS_JOURNAL || sb.fs_state & FS_STATE_CLEAN;
  if (!reliable || sb.fs_state & FS_STATE_ERRORS) {
    puts("File system needs a check, not writing.\n");
    return false;
  }
  return true;
}

// One change of the volume, from a consistent state to the next.
struct WriteCycle {
  ext_filesystem &fs;
  Journal journal{fs};
  Transaction transaction{fs, journal};
  Allocation allocation{fs, transaction};

  // The order matters: replay() may change metadata on the disk, so the volume is mounted again
  // before the allocation is opened.
  bool ext4fs_init() {
    bool ready = journal.open() && journal.replay() && fs.remount() && allocation.open();
    if (!ready) puts("error in File System init\n");
    return ready;
  }
  bool commit() { return allocation.close() && transaction.ext4fs_update(); }
};

// Deletes the old file first, because there isn't enough space for both. A power cut can then cost both.
bool delete_first(ext_filesystem &fs, const char *path) {
  // This is a complete cycle of its own, so that the next write_file() starts from a volume
  // without the old file.
  WriteCycle cycle{fs};
  ParentDirectory parent{fs};
  OldFile old{fs};
  return cycle.ext4fs_init() && parent.find(path) && old.open(cycle.allocation, parent.existing()) &&
         parent.ext4fs_filename_unlink(cycle.transaction) && old.remove(cycle.transaction, cycle.allocation) &&
         cycle.commit();
}

enum class Outcome { WRITTEN, FAILED, NEEDS_ROOM_OF_OLD_FILE };

Outcome write_file(ext_filesystem &fs, const char *path, ByteView content, u8 type) {
  WriteCycle cycle{fs};
  ParentDirectory parent{fs};
  OldFile old{fs};
  if (!cycle.ext4fs_init() || !parent.find(path)) return Outcome::FAILED;
  if (parent.existing() && !old.open(cycle.allocation, parent.existing())) return Outcome::FAILED;

  // A short target is kept in the inode itself, so NewContent gets an empty view.
  bool in_inode = type == FILETYPE_SYMLINK && content.size() < SHORT_SYMLINK;
  NewContent data{fs, in_inode ? ByteView{} : content};
  u64 needed = data.blocks() + parent.must_grow();
  if (needed > cycle.allocation.free_blocks()) {
    // If 100 blocks are needed and 60 are free, an old file of 50 blocks would make enough room,
    // but one of 30 wouldn't.
    if (needed <= cycle.allocation.free_blocks() + old.blocks()) return Outcome::NEEDS_ROOM_OF_OLD_FILE;
    puts("Not enough space on partition !!!\n");
    return Outcome::FAILED;
  }

  // The new file reuses the inode of the old one, unless that has other names.
  u32 ino = old.has_one_name() ? parent.existing() : cycle.allocation.ext4fs_get_new_inode_no();
  if (!ino) {
    puts("no inode left to assign\n");
    return Outcome::FAILED;
  }
  ext2_inode inode{};
  inode.mode = type == FILETYPE_SYMLINK ? NEW_LINK_MODE : NEW_FILE_MODE;
  inode.nlinks = 1;
  inode.size = u32(content.size());
  // Widened first, because shifting a 32-bit size_t by 32 is undefined. A size of 5 GiB is stored
  // as 0x40000000 here below and 1 in this high half.
  inode.size_high = u32(u64(content.size()) >> 32);
  if (in_inode) memcpy(inode.b.symlink, content.data(), content.size());
  if (!parent.ext4fs_update_parent_dentry(cycle.transaction, cycle.allocation, ino, type) ||
      !data.write(cycle.allocation, &inode)) {
    return Outcome::FAILED;
  }
  // This comes after data.write(), so the new content gets its blocks while those of the old file
  // are still in use.
  if (parent.existing() && !old.replace(cycle.transaction, cycle.allocation)) return Outcome::FAILED;

  ext2_inode *place = cycle.transaction.inode(ino);
  if (!place) return Outcome::FAILED;
  // An inode on the disk can be longer than ext2_inode. Clearing its full length removes what an
  // earlier file left behind the fields that are set next.
  memset(static_cast<void *>(place), 0, fs.inodesz);
  *place = inode;
  // True from 2 GiB on: 0x7fffffff gives 0, 0x80000000 gives 1.
  if (content.size() >> 31) {
    ext2_sblock &sb = *cycle.transaction.superblock();
    sb.feature_ro_compat = sb.feature_ro_compat | RO_COMPAT_LARGE_FILE;
  }
  return cycle.commit() ? Outcome::WRITTEN : Outcome::FAILED;
}

}  // namespace

int ext4fs_write(ext_filesystem &fs, const char *fname, ByteView content, u8 type, bool old_may_go_first) {
  if (!is_writable(fs)) return -EROFS;
  if (type == FILETYPE_SYMLINK && (content.empty() || content.size() >= fs.blksz)) {
    puts("The target of a symbolic link must not be empty, and must be shorter than a block.\n");
    return -EINVAL;
  }
  Outcome outcome = write_file(fs, fname, content, type);
  if (outcome == Outcome::NEEDS_ROOM_OF_OLD_FILE) {
    if (!old_may_go_first) puts("Not enough space on partition !!!\n");
    else if (delete_first(fs, fname)) outcome = write_file(fs, fname, content, type);
  }
  if (outcome == Outcome::WRITTEN) return 0;
  // NEEDS_ROOM_OF_OLD_FILE is still set here if the deletion wasn't allowed or has failed.
  return outcome == Outcome::FAILED ? -EIO : -ENOSPC;
}

}  // namespace tarn
