#include "fs/ext4/ext4.h"

namespace tarn {

int ext4fs_probe(blk_desc *, disk_partition *) { return -1; }
void ext4fs_close() {}
int ext4fs_ls(const char *) { return -1; }
int ext4fs_exists(const char *) { return 0; }
int ext4fs_size(const char *, loff_t *) { return -1; }
int ext4_read_file(const char *, void *, loff_t, loff_t, loff_t *) { return -1; }
int ext4_write_file(const char *, void *, loff_t, loff_t, loff_t *) { return -1; }
int ext4fs_create_link(const char *, const char *) { return -1; }
int ext4fs_uuid(char *) { return -1; }

}  // namespace tarn
