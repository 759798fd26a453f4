// Mounting a volume, which sets up the description of its file system in memory.
#pragma once

#include "ubifs_info.h"

namespace tarn {

// The file system that is mounted, or null.
ubifs_info *ubifs_mounted();
[[nodiscard]] int ubifs_mount(const char *name);
void ubifs_umount();

[[nodiscard]] int ubifs_read_superblock(ubifs_info *c);
[[nodiscard]] int ubifs_read_master(ubifs_info *c);

}  // namespace tarn
