// The FAT12, FAT16 and FAT32 file systems, as the file-system layer sees them. The volume is selected by
// fat_set_blk_dev and stays selected until the next call.
#pragma once

#include "fs/fs.h"

namespace tarn {

int fat_set_blk_dev(blk_desc *dev_desc, disk_partition *info);
bool fat_exists(const char *filename);
std::expected<u64, int> fat_size(const char *filename);
std::expected<size_t, int> fat_read_file(const char *filename, ByteSpan buffer, u64 offset);
std::expected<fs_dir_stream *, int> fat_opendir(const char *filename);
std::expected<const fs_dirent *, int> fat_readdir(fs_dir_stream *dirs);
void fat_closedir(fs_dir_stream *dirs);
int fat_uuid(char *uuid_str);
// Prints what "fatinfo" shows.
int file_fat_detectfs();

// The file ends where the written data ends. A position of -1 appends.
int file_fat_write_at(const char *filename, loff_t pos, ByteView data);
int file_fat_write(const char *filename, ByteView data, u64 offset);
int file_fat_replace(const char *filename, ByteView contents);
int fat_unlink(const char *filename);
int fat_mkdir(const char *dirname);

}  // namespace tarn
