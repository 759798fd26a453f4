// Copying, filling and comparing memory with aligned accesses only: with the MMU off, and in device memory, any other
// access faults.
#pragma once

#include "lib/types.h"

// The compiler would turn these loops into calls of the functions that they implement.
#pragma GCC push_options
#pragma GCC optimize("no-tree-loop-distribute-patterns")

namespace tarn::memory {

using Vector [[gnu::vector_size(16), gnu::may_alias]] = u64;
using ByteVector [[gnu::vector_size(16), gnu::may_alias]] = u8;
using Word [[gnu::may_alias]] = u64;
using Word32 [[gnu::may_alias]] = u32;
using Word16 [[gnu::may_alias]] = u16;

template <class T>
inline void copy_one(u8 *&to, const u8 *&from) {
  *reinterpret_cast<T *>(to) = *reinterpret_cast<const T *>(from);
  to += sizeof(T);
  from += sizeof(T);
}

template <class T>
inline void copy_one_down(u8 *&to, const u8 *&from) {
  to -= sizeof(T);
  from -= sizeof(T);
  *reinterpret_cast<T *>(to) = *reinterpret_cast<const T *>(from);
}

// Copies 64 bytes per iteration. All loads come before the stores, so that source and destination may overlap.
inline void copy_blocks(u8 *&to, const u8 *&from, size_t size) {
  for (size_t blocks = size / 64; blocks; --blocks) {
    auto *source = reinterpret_cast<const Vector *>(from);
    auto *target = reinterpret_cast<Vector *>(to);
    Vector a = source[0], b = source[1], c = source[2], d = source[3];
    target[0] = a;
    target[1] = b;
    target[2] = c;
    target[3] = d;
    from += 64;
    to += 64;
  }
}

inline void copy_blocks_down(u8 *&to, const u8 *&from, size_t size) {
  for (size_t blocks = size / 64; blocks; --blocks) {
    from -= 64;
    to -= 64;
    auto *source = reinterpret_cast<const Vector *>(from);
    auto *target = reinterpret_cast<Vector *>(to);
    Vector a = source[0], b = source[1], c = source[2], d = source[3];
    target[3] = d;
    target[2] = c;
    target[1] = b;
    target[0] = a;
  }
}

// For a source and a destination with different alignments: reads aligned words and combines them. The first and last
// word may include bytes outside the source, but every word contains at least one byte of it.
[[gnu::no_sanitize("address")]] inline void copy_shifted(u8 *&to, const u8 *&from, size_t size) {
  uint shift = uint(ulong(from) & 7) * 8;
  auto *source = reinterpret_cast<const Word *>(ulong(from) & ~7ul);
  u64 low = *source;
  size_t words = size / 8;
  for (size_t i = 0; i < words; ++i) {
    u64 high = *++source;
    *reinterpret_cast<Word *>(to) = low >> shift | high << (64 - shift);
    low = high;
    to += 8;
  }
  from += words * 8;
}

// The same with vectors, 64 bytes per iteration. The destination must be aligned to 16 bytes.
[[gnu::no_sanitize("address")]] inline void copy_shifted_blocks(u8 *&to, const u8 *&from, size_t size) {
  constexpr ByteVector kFirst{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  const ByteVector taken = kFirst + u8(ulong(from) & 15);
  auto *source = reinterpret_cast<const ByteVector *>(ulong(from) & ~15ul);
  ByteVector a = *source;
  for (size_t blocks = size / 64; blocks; --blocks) {
    auto *target = reinterpret_cast<ByteVector *>(to);
    ByteVector b = source[1], c = source[2], d = source[3], e = source[4];
    target[0] = __builtin_shuffle(a, b, taken);
    target[1] = __builtin_shuffle(b, c, taken);
    target[2] = __builtin_shuffle(c, d, taken);
    target[3] = __builtin_shuffle(d, e, taken);
    a = e;
    source += 4;
    from += 64;
    to += 64;
  }
}

[[gnu::no_sanitize("address")]] inline void copy_shifted_down(u8 *&to, const u8 *&from, size_t size) {
  uint shift = uint(ulong(from) & 7) * 8;
  auto *source = reinterpret_cast<const Word *>(ulong(from) & ~7ul);
  u64 high = *source;
  size_t words = size / 8;
  for (size_t i = 0; i < words; ++i) {
    u64 low = *--source;
    to -= 8;
    *reinterpret_cast<Word *>(to) = low >> shift | high << (64 - shift);
    high = low;
  }
  from -= words * 8;
}

// Also works for overlapping memory if the destination is below the source.
[[gnu::always_inline]] inline void *copy_up(void *destination, const void *origin, size_t size) {
  auto *to = static_cast<u8 *>(destination);
  auto *from = static_cast<const u8 *>(origin);
  if (size >= 16) {
    ulong difference = ulong(to) ^ ulong(from);
    const bool in_blocks = difference & 7 && size >= 128;
    size_t head = -ulong(to) & (difference & 15 && !in_blocks ? 7 : 15);
    size -= head;
    if (difference & 7) {
      for (; head; --head) copy_one<u8>(to, from);
      if (in_blocks) {
        copy_shifted_blocks(to, from, size);
        size &= 63;
      }
      copy_shifted(to, from, size);
      size &= 7;
    } else {
      if (head & 1) copy_one<u8>(to, from);
      if (head & 2) copy_one<Word16>(to, from);
      if (head & 4) copy_one<Word32>(to, from);
      if (head & 8) copy_one<Word>(to, from);
      if (!(difference & 15)) {
        copy_blocks(to, from, size);
        size &= 63;
      }
      for (; size >= 8; size -= 8) copy_one<Word>(to, from);
    }
  } else if (!((ulong(to) | ulong(from)) & 7) && size >= 8) {
    copy_one<Word>(to, from);
    size -= 8;
  }
  for (; size; --size) copy_one<u8>(to, from);
  return destination;
}

// For overlapping memory, if the destination is above the source.
inline void *copy_down(void *destination, const void *origin, size_t size) {
  auto *to = static_cast<u8 *>(destination) + size;
  auto *from = static_cast<const u8 *>(origin) + size;
  if (size >= 16) {
    ulong difference = ulong(to) ^ ulong(from);
    size_t head = ulong(to) & (difference & 15 ? 7 : 15);
    size -= head;
    for (; head; --head) copy_one_down<u8>(to, from);
    if (difference & 7) {
      copy_shifted_down(to, from, size);
      size &= 7;
    } else {
      if (!(difference & 15)) {
        copy_blocks_down(to, from, size);
        size &= 63;
      }
      for (; size >= 8; size -= 8) copy_one_down<Word>(to, from);
    }
  }
  for (; size; --size) copy_one_down<u8>(to, from);
  return destination;
}

inline bool must_copy_down(const void *destination, const void *origin, size_t size) {
  return ulong(destination) - ulong(origin) < size;
}

inline void fill(void *destination, u8 value, size_t size) {
  auto *to = static_cast<u8 *>(destination);
  if (size >= 16) {
    u64 word = value * 0x0101010101010101ull;
    for (; ulong(to) & 7; --size) *to++ = value;
    if (ulong(to) & 8) {
      *reinterpret_cast<Word *>(to) = word;
      to += 8;
      size -= 8;
    }
    Vector vector{word, word};
    for (; size >= 64; size -= 64, to += 64) {
      auto *target = reinterpret_cast<Vector *>(to);
      target[0] = target[1] = target[2] = target[3] = vector;
    }
    for (; size >= 8; size -= 8, to += 8) *reinterpret_cast<Word *>(to) = word;
  }
  for (; size; --size) *to++ = value;
}

inline int compare(const void *first, const void *second, size_t size) {
  auto *a = static_cast<const u8 *>(first), *b = static_cast<const u8 *>(second);
  if (size >= 16 && !((ulong(a) ^ ulong(b)) & 7)) {
    for (; ulong(a) & 7; ++a, ++b, --size) {
      if (*a != *b) return *a - *b;
    }
    while (size >= 8 && *reinterpret_cast<const Word *>(a) == *reinterpret_cast<const Word *>(b)) {
      a += 8;
      b += 8;
      size -= 8;
    }
  }
  for (; size; ++a, ++b, --size) {
    if (*a != *b) return *a - *b;
  }
  return 0;
}

// Returns the first byte with this value, or null. Reads aligned words, which may include bytes outside the range, but
// every word contains at least one byte of it.
[[gnu::no_sanitize("address"), gnu::always_inline]] inline const u8 *find(const void *start, u8 value, size_t size) {
  constexpr u64 ones = 0x0101010101010101, highs = ones << 7;
  if (!size) return nullptr;
  ulong first = ulong(start), last = size - 1 > ~first ? ~0ul : first + size - 1;
  u64 before_start = (1ull << first % 8 * 8) - 1;
  for (ulong at = first & ~7ul;; at += 8, before_start = 0) {
    u64 difference = (*reinterpret_cast<const Word *>(at) ^ value * ones) | before_start;
    if (u64 zeros = (difference - ones) & ~difference & highs) {
      at += ulong(__builtin_ctzll(zeros)) / 8;
      return at <= last ? reinterpret_cast<const u8 *>(at) : nullptr;
    }
    if (last - at < 8) return nullptr;
  }
}

}  // namespace tarn::memory

#pragma GCC pop_options
