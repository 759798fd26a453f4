// The C library's memory functions.
#include "memory.h"

#pragma GCC optimize("no-tree-loop-distribute-patterns")

extern "C" {

[[gnu::used]] void *memcpy(void *to, const void *from, size_t size) noexcept {
  return tarn::memory::copy_up(to, from, size);
}

[[gnu::used]] void *memmove(void *to, const void *from, size_t size) noexcept {
  return tarn::memory::must_copy_down(to, from, size) ? tarn::memory::copy_down(to, from, size) : memcpy(to, from, size);
}

[[gnu::used]] void *memset(void *to, int value, size_t size) noexcept {
  tarn::memory::fill(to, tarn::u8(value), size);
  return to;
}

[[gnu::used]] int memcmp(const void *a, const void *b, size_t size) noexcept {
  return tarn::memory::compare(a, b, size);
}

[[gnu::used]] size_t strlen(const char *text) noexcept { return tarn::memory::text_length(text); }

}  // extern "C"
