// The ext2, ext3 and ext4 file systems, as the file-system layer sees them.
#pragma once

#include "fs/fs_types.h"

namespace tarn {

// size() and read() accept only regular files, also through symbolic links. Reading at or past the end of a file fails.
// write() replaces the whole file; its offset must be 0.
[[nodiscard]] OpenedFileSystem open_ext4(blk_desc *device, const disk_partition &partition);

}  // namespace tarn
