// Reads inodes and checks them.
#include <algorithm>

#include "files.h"
#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/recovery/journal.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr uint kTypeMask = 0xf000, kRegular = 0x8000, kLink = 0xa000;
constexpr u32 kMostAttributes = 65536;
constexpr int kCompressors = 3;

int validate_inode(const ubifs_info *c, const ubifs_ino_node &ino) {
  uint type = ino.mode & kTypeMask, compressor = ino.compr_type & 3;
  s64 size = s64(ino.size);
  if (size < 0 || size > kLargestFile) {
    ubifs_err(c, "validate_inode", "inode is too large (%lld)", size);
    return 1;
  }
  if (compressor >= kCompressors) {
    ubifs_err(c, "validate_inode", "unknown compression type %d", int(compressor));
    return 2;
  }
  if (u64{ino.xattr_names} + ino.xattr_cnt > kMostAttributes) return 3;
  if (ino.data_len > UBIFS_MAX_INO_DATA) return 4;
  if (ino.flags & UBIFS_XATTR_FL && type != kRegular) return 5;
  return type == kLink && !ino.data_len ? 12 : 0;
}

int fill_inode(const ubifs_info *c, const ubifs_ino_node &ino, ubifs_inode *inode) {
  if (int broken = validate_inode(c, ino)) {
    ubifs_err(c, "ubifs_iget", "inode %lu validation failed, error %d", ulong{inode->inum}, broken);
    return -EINVAL;
  }
  inode->mode = ino.mode;
  inode->size = std::max(s64(ino.size), ubifs_recovered_size(c, inode->inum));
  inode->mtime = ino.mtime_sec;
  if ((inode->mode & kTypeMask) != kLink) return 0;
  size_t length = std::min(size_t(ino.data_len), size_t(ino.ch.len) - sizeof ino);
  inode->target = HeapPtr<char>{strndup(reinterpret_cast<const char *>(&ino + 1), length)};
  return inode->target ? 0 : -ENOMEM;
}

}  // namespace

int ubifs_iget(ubifs_info *c, u32 inum, ubifs_inode *inode) {
  *inode = {.inum = inum};
  HeapPtr<ubifs_ino_node> ino{static_cast<ubifs_ino_node *>(malloc(UBIFS_MAX_INO_NODE_SZ))};
  if (!ino) return -ENOMEM;
  int err = ubifs_tnc_locate(c, {inum, UBIFS_INO_KEY}, ino.get());
  if (!err) err = fill_inode(c, *ino, inode);
  if (err) ubifs_err(c, "ubifs_iget", "failed to read inode %lu, error %d", ulong{inum}, err);
  return err;
}

}  // namespace tarn
