// The early heap, which only grows, and the choice between it and the general heap.
#include "common/heap/heap.h"

#include <cstring>

#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/console/log.h"
#include "common/panic/panic.h"
#include "general_heap.h"

namespace tarn {
namespace {

// The address itself is aligned, not the offset, so malloc_base need not have the requested
// alignment.
void *alloc_simple(size_t bytes, size_t alignment) {
  ulong address = align_up(gd->malloc_base + gd->malloc_ptr, alignment);
  ulong limit = gd->malloc_base + gd->malloc_limit;
  // Rounding may carry the address past the limit, so that is tested first; otherwise limit -
  // address would wrap around.
  if (address > limit || bytes > limit - address) {
    log_err(LOGC_ALLOC, "alloc space exhausted\n");
    return nullptr;
  }
  // The offset is rounded up to 8, so 5 bytes taken at offset 0 make the next block start its
  // search at 8.
  gd->malloc_ptr = align_up(address + bytes - gd->malloc_base, 8);
  return reinterpret_cast<void *>(address);
}

bool full_heap() { return gd->flags & GD_FLG_FULL_MALLOC_INIT; }

}  // namespace

// Until this runs the limit is 0 from the cleared global data. Calling it again would hand out the
// same memory twice.
int initf_malloc() {
  gd->malloc_limit = kEarlyHeapLength;
  gd->malloc_ptr = 0;
  return 0;
}

void *malloc_simple(size_t bytes) { return alloc_simple(bytes, 1); }
void *memalign_simple(size_t alignment, size_t bytes) { return alloc_simple(bytes, alignment); }

void *malloc(size_t bytes) { return full_heap() ? general_heap::allocate(bytes) : malloc_simple(bytes); }

void *memalign(size_t alignment, size_t bytes) {
  return full_heap() ? general_heap::allocate_aligned(alignment, bytes) : memalign_simple(alignment, bytes);
}

void *calloc(size_t count, size_t size) {
  size_t bytes;
  // Without this check a wrapped product would give a block smaller than the caller expects.
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void *block = malloc(bytes);
  if (block) memset(block, 0, bytes);
  return block;
}

void *realloc(void *block, size_t bytes) {
  if (full_heap()) return general_heap::resize(block, bytes);
  // Early blocks do not record their size, so there is no telling how much to copy.
  if (block) panic("pre-reloc realloc() is not supported");
  return malloc_simple(bytes);
}

void free(void *block) {
  if (block && full_heap()) general_heap::release(block);
}

char *strndup(const char *text, size_t length) {
  // `text` needs no terminator if it has at least `length` readable bytes.
  length = strnlen(text, length);
  char *copy = static_cast<char *>(malloc(length + 1));
  if (!copy) return nullptr;
  memcpy(copy, text, length);
  copy[length] = 0;
  return copy;
}

char *strdup(const char *text) { return text ? strndup(text, strlen(text)) : nullptr; }

// Called by the entry code, before any other C++ code.
extern "C" ulong board_init_f_alloc_reserve(ulong top) {
  // From the returned address upwards lie the global data and then the early heap. Rounding down
  // can only add space.
  return align_down(top - kEarlyHeapLength - sizeof(global_data), kStackAlignment);
}

extern "C" void board_init_f_init_reserve(ulong base) {
  // Only the global data is cleared; the early heap behind it keeps whatever the memory held.
  memset(reinterpret_cast<void *>(base), 0, sizeof(global_data));
  reinterpret_cast<global_data *>(base)->malloc_base = base + sizeof(global_data);
}

}  // namespace tarn
