#include "fs/fat/fat.h"

namespace tarn {

int fat_set_blk_dev(blk_desc *, disk_partition *) { return -1; }
int fat_exists(const char *) { return 0; }
int fat_size(const char *, loff_t *) { return -1; }
int fat_read_file(const char *, void *, loff_t, loff_t, loff_t *) { return -1; }
int fat_opendir(const char *, fs_dir_stream **) { return -1; }
int fat_readdir(fs_dir_stream *, fs_dirent **) { return -1; }
void fat_closedir(fs_dir_stream *) {}
int fat_uuid(char *) { return -1; }
int file_fat_detectfs() { return 1; }
int file_fat_write_at(const char *, loff_t, void *, loff_t, loff_t *) { return -1; }
int file_fat_write(const char *, void *, loff_t, loff_t, loff_t *) { return -1; }
int fat_unlink(const char *) { return -1; }
int fat_mkdir(const char *) { return -1; }

}  // namespace tarn
