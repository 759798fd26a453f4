// What the portable sources need from the platform when they run natively: global data and heap memory of the host.
#include "global_data.h"
#include "heap.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <malloc.h>

namespace tarn {

static global_data native_global_data;
global_data *gd = &native_global_data;

void *malloc(size_t bytes) { return ::malloc(bytes); }
void *calloc(size_t count, size_t size) { return ::calloc(count, size); }
void *memalign(size_t alignment, size_t bytes) { return ::memalign(alignment, bytes); }
void *realloc(void *block, size_t bytes) { return ::realloc(block, bytes); }
void free(void *block) { ::free(block); }
char *strdup(const char *text) { return ::strdup(text); }
char *strndup(const char *text, size_t length) { return ::strndup(text, length); }

}  // namespace tarn
