// Block I/O on the loader's devices.
#pragma once

#include "efi/api/block_io.h"

namespace tarn {

// The protocol's functions. Each disk sets its own `media`.
extern const efi_block_io block_io_disk_template;

}  // namespace tarn
