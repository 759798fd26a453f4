// The general-purpose heap in use after relocation. Each block has its own size and that of the block before it, so
// that neighbouring free blocks can be joined. Free blocks are in lists by size, and a bit map tells which lists have
// any.
#pragma once

#include "lib/types.h"

namespace tarn::general_heap {

void *allocate(size_t bytes);
void *allocate_aligned(size_t alignment, size_t bytes);
void *resize(void *block, size_t bytes);
void release(void *block);

}  // namespace tarn::general_heap
