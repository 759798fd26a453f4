// Decompresses a gzip file in memory directly to a block device.
#pragma once

#include "lib/types.h"

namespace tarn {

struct blk_desc;

// Writes pieces of `szwritebuf` bytes, starting at the byte offset `startoffs`. If `szexpected` is 0, the size is taken
// from the file. Returns 0 or -1.
[[nodiscard]] int gzwrite(const u8 *src, ulong len, blk_desc *dev, ulong szwritebuf, u64 startoffs, u64 szexpected);

}  // namespace tarn
