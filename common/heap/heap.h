// Heap memory. Before relocation, blocks come from a small early heap and are never freed; afterwards they come from
// the full heap. All allocating functions return null if memory is exhausted.
#pragma once

#include "lib/types.h"

namespace tarn {

void *malloc(size_t bytes);
void *calloc(size_t count, size_t size);
void *memalign(size_t alignment, size_t bytes);
void *realloc(void *block, size_t bytes);
void free(void *block);
char *strdup(const char *text);
char *strndup(const char *text, size_t length);

void *malloc_simple(size_t bytes);
void *memalign_simple(size_t alignment, size_t bytes);
[[nodiscard]] int initf_malloc();  // the early heap
void mem_malloc_init(ulong start, ulong size);
void *sbrk(ptrdiff_t increment);

}  // namespace tarn
