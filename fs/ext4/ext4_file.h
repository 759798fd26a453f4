// The contents of files.
#pragma once

#include "ext4_volume.h"

namespace tarn {

// Reads exactly `length` bytes, which must be within the file. Returns 0 or a negative error.
[[nodiscard]] int ext4fs_read_file(const ext_filesystem &fs, const ext2_inode &inode, u64 position, u64 length,
                                   void *buffer);

}  // namespace tarn
