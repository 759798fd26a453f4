// File access: a file system is selected first, and serves exactly one operation.
#pragma once

#include "lib/types.h"

namespace tarn {

struct blk_desc;
using loff_t = s64;

constexpr int FS_TYPE_ANY = 0;
constexpr int FS_TYPE_FAT = 1;
constexpr int FS_TYPE_EXT = 2;

int fs_set_blk_dev(const char *ifname, const char *dev_part_str, int fstype);
int fs_set_blk_dev_with_part(blk_desc *desc, int part);
int fs_size(const char *filename, loff_t *size);
int fs_read(const char *filename, ulong addr, loff_t offset, loff_t len, loff_t *actread);
// A new buffer with the file and a zero byte behind it.
int fs_read_alloc(const char *filename, ulong size, uint align, void **bufp);
bool file_exists(const char *ifname, const char *dev_part, const char *file, int fstype);

}  // namespace tarn
