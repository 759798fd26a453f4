// The C library's memory functions.
#include "memory.h"

#pragma GCC optimize("no-tree-loop-distribute-patterns")

extern "C" {

[[gnu::used]] void *memcpy(void *to, const void *from, size_t size) noexcept {
  return tarn::memory::copy_up(to, from, size);
}

[[gnu::used]] void *memmove(void *to, const void *from, size_t size) noexcept {
  return tarn::memory::must_copy_down(to, from, size) ? tarn::memory::copy_down(to, from, size)
                                                      : memcpy(to, from, size);
}

[[gnu::used]] void *memset(void *to, int value, size_t size) noexcept {
  tarn::memory::fill(to, tarn::u8(value), size);
  return to;
}

[[gnu::used]] int memcmp(const void *a, const void *b, size_t size) noexcept {
  return tarn::memory::compare(a, b, size);
}

void *memchr(const void *data, int value, size_t size) noexcept {
  return const_cast<tarn::u8 *>(tarn::memory::find(data, tarn::u8(value), size));
}

[[gnu::used]] size_t strlen(const char *text) noexcept {
  return size_t(tarn::memory::find(text, 0, ~0ul) - reinterpret_cast<const tarn::u8 *>(text));
}

size_t strnlen(const char *text, size_t limit) noexcept {
  const tarn::u8 *end = tarn::memory::find(text, 0, limit);
  return end ? size_t(end - reinterpret_cast<const tarn::u8 *>(text)) : limit;
}

}  // extern "C"
