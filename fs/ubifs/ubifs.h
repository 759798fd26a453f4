// UBIFS, the file system of UBI volumes, for reading. One volume is mounted at a time. What the flash holds is never
// changed: after a power cut the journal is replayed in memory.
#pragma once

#include "fs/fs.h"

namespace tarn {

// --- Mounting, as the commands do it: 0, or 1 after a message ---

// `vol_name` is "ubi0:NAME", "ubi:NAME" or by number "ubi0_3", "ubi3". What was mounted before is unmounted in any
// case.
int cmd_ubifs_mount(const char *vol_name);
// UBI does it by itself before the volume or its device goes away.
int cmd_ubifs_umount();
bool ubifs_is_mounted();

// --- Files of the mounted volume, for the file-system layer ---

// 0 when a volume is mounted and no block device is meant.
int ubifs_set_blk_dev(blk_desc *rbdd, disk_partition *info);
int ubifs_ls(const char *filename);
bool ubifs_exists(const char *filename);
std::expected<u64, int> ubifs_size(const char *filename);
// `offset` must be a multiple of 4096.
std::expected<size_t, int> ubifs_read(const char *filename, ByteSpan buffer, u64 offset);
void ubifs_close();

}  // namespace tarn
