// Room for whole blocks of a device.
#pragma once

#include "common/heap/owner.h"
#include "drivers/block/blk.h"

namespace tarn {

// Aligned so that a host controller can move the blocks itself; null when memory is short.
inline HeapPtr<u8> allocate_blocks(const blk_desc *desc, lbaint_t count) {
  constexpr size_t kCacheLine = 64;
  lbaint_t bytes;
  if (__builtin_mul_overflow(count, desc->blksz, &bytes) || bytes > SIZE_MAX - kCacheLine) return {};
  return HeapPtr<u8>{static_cast<u8 *>(memalign(kCacheLine, align_up(bytes, kCacheLine)))};
}

}  // namespace tarn
