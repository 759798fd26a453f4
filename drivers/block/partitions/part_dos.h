// The partition table of PCs, for code that writes it as a whole.
#pragma once

#include "drivers/block/blk.h"

namespace tarn {

// Returns 0 if the 512 bytes are a master boot record. The boot sector of a file system isn't one.
int is_valid_dos_buf(const void *buffer);
[[nodiscard]] int write_mbr_sector(blk_desc *desc, const void *buffer);

inline bool is_extended_partition(u8 type) { return (type & 0x7f) == 5 || type == 0x0f; }

}  // namespace tarn
