// The general-purpose heap in use after relocation. Blocks carry their size and their neighbour's, so that free space
// joins up again; free blocks wait in lists by size, found through a bit map.
#pragma once

#include "lib/types.h"

namespace tarn::general_heap {

void *allocate(size_t bytes);
void *allocate_aligned(size_t alignment, size_t bytes);
void *resize(void *block, size_t bytes);
void release(void *block);

}  // namespace tarn::general_heap
