// The partition table of PCs, as those see it who write one as a whole.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

// 0 when the 512 bytes are a master boot record; the boot sector of a file system is none.
int is_valid_dos_buf(const void *buffer);
[[nodiscard]] int write_mbr_sector(blk_desc *desc, const void *buffer);

inline bool is_extended_partition(u8 type) { return (type & 0x7f) == 5 || type == 0x0f; }

}  // namespace tarn
