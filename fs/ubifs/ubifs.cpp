// UBIFS. Nothing can be mounted yet.
#include "fs/ubifs/ubifs.h"

namespace tarn {

int cmd_ubifs_mount(const char *) { return 1; }
int cmd_ubifs_umount() { return 1; }
bool ubifs_is_mounted() { return false; }
int ubifs_set_blk_dev(blk_desc *, disk_partition *) { return -1; }
int ubifs_ls(const char *) { return -1; }
int ubifs_exists(const char *) { return 0; }
int ubifs_size(const char *, loff_t *) { return -1; }
int ubifs_read(const char *, void *, loff_t, loff_t, loff_t *) { return -1; }
void ubifs_close() {}

}  // namespace tarn
