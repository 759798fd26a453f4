// Creating and replacing files.
#pragma once

#include "lib/bytes.h"

namespace tarn {

// `type` is FILETYPE_REGULAR or FILETYPE_SYMLINK. 0, or -1 after a message; the volume is then as it was.
int ext4fs_write(const char *fname, ByteView content, u8 type);

}  // namespace tarn
