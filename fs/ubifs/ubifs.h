// UBIFS as the file-system layer sees it: the volume that "ubifsmount" has mounted.
#pragma once

#include "fs/fs.h"

namespace tarn {

bool ubifs_is_mounted();
// 0 when a volume is mounted and no block device is meant.
int ubifs_set_blk_dev(blk_desc *rbdd, disk_partition *info);
int ubifs_ls(const char *filename);
int ubifs_exists(const char *filename);
int ubifs_size(const char *filename, loff_t *size);
// `offset` must be a multiple of 4096.
int ubifs_read(const char *filename, void *buf, loff_t offset, loff_t size, loff_t *actread);

}  // namespace tarn
