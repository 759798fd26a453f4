// Buffers for whole blocks of a device.
#pragma once

#include "common/dma/dma.h"
#include "drivers/block/blk.h"

namespace tarn {

// Aligned for DMA. Returns null if there isn't enough memory.
inline HeapPtr<u8> allocate_blocks(const blk_desc *desc, lbaint_t count) {
  lbaint_t bytes;
  return __builtin_mul_overflow(count, desc->blksz, &bytes) ? HeapPtr<u8>{} : dma_buffer(bytes);
}

}  // namespace tarn
