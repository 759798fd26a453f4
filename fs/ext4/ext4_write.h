// Creating and replacing files.
#pragma once

#include "ext4_volume.h"

namespace tarn {

// `type` is FILETYPE_REGULAR or FILETYPE_SYMLINK. Returns 0, or an error, in which case the old file is unchanged.
// `old_may_go_first` allows an exception: if there isn't enough space for both files, the old one is deleted first.
[[nodiscard]] int ext4fs_write(ext_filesystem &fs, const char *fname, ByteView content, u8 type,
                               bool old_may_go_first = true);

}  // namespace tarn
