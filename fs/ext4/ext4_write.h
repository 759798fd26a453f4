// Creating and replacing files.
#pragma once

#include "ext4_volume.h"

namespace tarn {

// `type` is FILETYPE_REGULAR or FILETYPE_SYMLINK. 0, or an error after a message; the volume is then as it was.
// `old_may_go_first`: when the old and the new file don't fit side by side.
[[nodiscard]] int ext4fs_write(ext_filesystem &fs, const char *fname, ByteView content, u8 type,
                               bool old_may_go_first = true);

}  // namespace tarn
