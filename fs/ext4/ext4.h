// The ext2, ext3 and ext4 file systems, as the file-system layer sees them.
#pragma once

#include "fs/fs_types.h"

namespace tarn {

// Only regular files exist here, found through symbolic links too. Behind their last byte there is nothing to read:
// that fails. Writing replaces the whole file; the offset must be 0.
[[nodiscard]] OpenedFileSystem open_ext4(blk_desc *device, const disk_partition &partition);

}  // namespace tarn
