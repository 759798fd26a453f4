/*
 * Compares the loader's memory functions with those of the C library. Each round fills a buffer
 * with a known pattern, lets the library change a copy, runs the function on the buffer and then
 * compares all of it. That also reveals bytes changed outside the requested range. The loops cover
 * 16 neighbouring start addresses, so that each alignment within 16 bytes occurs.
 */
#include "lib/string/memory.h"

#include <cstring>
#include <vector>

#include <gtest/gtest.h>

namespace tarn {
namespace {

std::vector<u8> pattern(size_t size) {
  std::vector<u8> bytes(size);
  // i * 7 alone would repeat every 256 bytes and hide a copy that is off by 256. With i / 256
  // added, byte 0 is 1 and byte 256 is 2.
  for (size_t i = 0; i < size; ++i) bytes[i] = u8(i * 7 + i / 256 + 1);
  return bytes;
}

// Every alignment of source and destination, overlapping either way and not at all.
TEST(Memory, CopiesAtEveryAlignmentAndOverlap) {
  // The ranges lie between 271 + 300 + 299 = 870 and 256 - 100 = 156, which leaves a margin on
  // both sides.
  alignas(16) static u8 area[1024];
  for (size_t from = 256; from < 272; ++from) {
    for (size_t to : {from - 100, from - 9, from - 8, from - 3, from, from + 1, from + 4, from + 8, from + 16,
                      from + 37, from + 300}) {
      for (size_t size : {0, 1, 7, 8, 15, 16, 17, 31, 64, 65, 100, 200, 299}) {
        std::vector<u8> expected = pattern(sizeof area);
        memcpy(area, expected.data(), sizeof area);
        memmove(expected.data() + to, expected.data() + from, size);
        // The direction matters when the ranges overlap: copying upwards to a higher address would
        // overwrite source bytes before they are read.
        if (memory::must_copy_down(area + to, area + from, size)) memory::copy_down(area + to, area + from, size);
        else memory::copy_up(area + to, area + from, size);
        ASSERT_EQ(0, memcmp(area, expected.data(), sizeof area)) << from << " to " << to << " size " << size;
      }
    }
  }
}

TEST(Memory, FillsComparesAndMeasuresAtEveryAlignment) {
  alignas(16) u8 area[256], other[256];
  for (size_t start = 0; start < 16; ++start) {
    for (size_t size : {0, 1, 8, 15, 16, 23, 64, 130}) {
      std::vector<u8> expected = pattern(sizeof area);
      memcpy(area, expected.data(), sizeof area);
      memset(expected.data() + start, 0xa5, size);
      memory::fill(area + start, 0xa5, size);
      ASSERT_EQ(0, memcmp(area, expected.data(), sizeof area)) << start << " size " << size;
      // With no bytes, the last one, at start + size - 1, would lie before the range.
      if (!size) continue;

      memcpy(other, area, sizeof area);
      ASSERT_EQ(memory::compare(area + start, other + start, size), 0);
      // Only the last byte differs, so a comparison that ends too early would report equality.
      // 0xff is above the fill value 0xa5.
      other[start + size - 1] = 0xff;
      ASSERT_LT(memory::compare(area + start, other + start, size), 0);
      ASSERT_GT(memory::compare(other + start, area + start, size), 0);
      area[start + size] = 0;
      memset(area, 0x12, start);  // matches before the start don't count
      memset(area + start, 0x13, size);
      area[start + size] = 0x12;
      // The end of a range of this length wraps around the address space, and the byte must be
      // found nevertheless. The next two calls place the limit just behind the match and just
      // before it.
      ASSERT_EQ(memory::find(area + start, 0x12, ~0ul), area + start + size);
      ASSERT_EQ(memory::find(area + start, 0x12, size + 1), area + start + size);
      ASSERT_EQ(memory::find(area + start, 0x12, size), nullptr);
    }
  }
}

}  // namespace
}  // namespace tarn
