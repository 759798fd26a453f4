// Block I/O on the loader's devices.
#pragma once

#include "efi/api/block_io.h"

namespace tarn {

// The functions of the protocol; `media` is left to the disk.
extern const efi_block_io block_io_disk_template;

}  // namespace tarn
