// Inodes and the contents of files.
#pragma once

#include <expected>

#include "fs/ubifs/index/tnc.h"

namespace tarn {

struct ubifs_inode {
  u32 inum;
  uint mode;
  s64 size;
  u64 mtime;
  HeapPtr<char> target;  // of a symbolic link

  bool is_link() const { return target.get(); }
  bool is_directory() const { return (mode & 0xf000) == 0x4000; }
};

[[nodiscard]] int ubifs_iget(ubifs_info *c, u32 inum, ubifs_inode *inode);

// Finds the inode of a path, following symbolic links. Returns -ENOENT only if there is no such file.
[[nodiscard]] std::expected<u32, int> ubifs_findfile(ubifs_info *c, const char *filename);

// Reads whole blocks of a file, in one go if they are adjacent on the flash.
class ubifs_file_reader {
 public:
  // `end_block` limits reading ahead.
  ubifs_file_reader(ubifs_info *c, u32 inum, u32 end_block) : c_{c}, inum_{inum}, end_block_{end_block} {}
  // Stores 4096 bytes at `addr`, with zeros for holes. Returns 0 or an error.
  [[nodiscard]] int read_block(u8 *addr, u32 block);

 private:
  [[nodiscard]] int find(u32 block);
  [[nodiscard]] int read_run();

  ubifs_info *c_;
  u32 inum_, end_block_;
  ubifs_tnc_position at_{};  // of the block read last
  // The part of eraseblock `lnum_` that is in the buffer of the mounted file system.
  int lnum_ = 0, start_ = 0, end_ = 0;
  bool damaged_ = false;
};

[[nodiscard]] int ubifs_decompress(const ubifs_info *c, const u8 *in_buf, int in_len, u8 *out_buf, int *out_len,
                                   int compr_type);

}  // namespace tarn
