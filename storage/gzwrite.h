// Unpacks a gzip file in memory straight onto a block device.
#pragma once

#include "lib/types.h"

namespace tarn {

struct blk_desc;

// In pieces of `szwritebuf` bytes, from the byte `startoffs` on. A `szexpected` of 0 takes the size from the file.
// Returns 0, or -1 after a message.
[[nodiscard]] int gzwrite(const u8 *src, ulong len, blk_desc *dev, ulong szwritebuf, u64 startoffs, u64 szexpected);

}  // namespace tarn
