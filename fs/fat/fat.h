// The FAT12, FAT16 and FAT32 file systems, as the file-system layer sees them. The volume is selected by
// fat_set_blk_dev and stays selected until the next call.
#pragma once

#include "fs/fs.h"

namespace tarn {

int fat_set_blk_dev(blk_desc *dev_desc, disk_partition *info);
int fat_exists(const char *filename);
int fat_size(const char *filename, loff_t *size);
int fat_read_file(const char *filename, void *buf, loff_t offset, loff_t len, loff_t *actread);
int fat_opendir(const char *filename, fs_dir_stream **dirsp);
int fat_readdir(fs_dir_stream *dirs, fs_dirent **dentp);
void fat_closedir(fs_dir_stream *dirs);
int fat_uuid(char *uuid_str);
// Prints what "fatinfo" shows; 0, or 1 when there is no such file system.
int file_fat_detectfs();

// The file ends where the written data ends. A position of -1 appends.
int file_fat_write_at(const char *filename, loff_t pos, void *buffer, loff_t size, loff_t *actwrite);
int file_fat_write(const char *filename, void *buffer, loff_t offset, loff_t maxsize, loff_t *actwrite);
int file_fat_replace(const char *filename, ByteView contents);
int fat_unlink(const char *filename);
int fat_mkdir(const char *dirname);

}  // namespace tarn
