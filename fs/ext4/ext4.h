// The ext2, ext3 and ext4 file systems, as the file-system layer sees them: one volume is mounted at a time, from
// ext4fs_probe to ext4fs_close.
#pragma once

#include "drivers/block/partitions/part.h"
#include "fs/fs.h"

namespace tarn {

// 0 when the partition holds such a file system, which is then mounted.
int ext4fs_probe(blk_desc *fs_dev_desc, disk_partition *fs_partition);
void ext4fs_close();

int ext4fs_ls(const char *dirname);
// Only regular files exist here, found through symbolic links too.
bool ext4fs_exists(const char *filename);
std::expected<u64, int> ext4fs_size(const char *filename);
// Behind the last byte there is nothing to read: that fails.
std::expected<size_t, int> ext4_read_file(const char *filename, ByteSpan buffer, u64 offset);
// Creates or replaces the whole file; `offset` must be 0.
int ext4_write_file(const char *filename, ByteView data, u64 offset);
int ext4_replace_file(const char *filename, ByteView contents);
// A symbolic link `fname` with the text `target`.
int ext4fs_create_link(const char *target, const char *fname);
// The volume's identifier as 36 characters and a zero byte.
int ext4fs_uuid(char *uuid_str);

}  // namespace tarn
