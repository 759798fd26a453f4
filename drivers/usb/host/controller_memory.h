// Memory as the drivers of the host controllers hand it over.
#pragma once

#include "common/dma/dma.h"

namespace tarn {

// Where a controller finds it. Those with addresses of 32 bits take the lower half: the heap lies below 4 GiB.
inline u64 address_of(const void *memory) { return reinterpret_cast<u64>(memory); }

// The transfer of a caller's buffer: `in` to the host.
inline DmaTransfer transfer_buffer(bool in, void *buffer, u32 size, const DmaReach &reach = kFirst4GiB) {
  return in ? DmaTransfer::from_device(buffer, size, reach) : DmaTransfer::to_device(buffer, size, reach);
}

}  // namespace tarn
