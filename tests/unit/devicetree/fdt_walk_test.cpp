// Compares the loader's faster functions for walking a flat tree with libfdt's, which are called `__real_...` here.
#include <gtest/gtest.h>
#include <libfdt.h>

#include "device_tree.h"
#include "lib/bytes.h"

extern "C" {
uint32_t __real_fdt_next_tag(const void *fdt, int offset, int *next_offset);
int __real_fdt_next_node(const void *fdt, int offset, int *depth);
}

namespace tarn {
namespace {

// Goes from 5 bytes before the structure block to 8 bytes after it, so negative, unaligned and too
// large offsets are compared as well. Outputs start at 1 on both sides, so they must also agree
// where a call leaves them unset.
void expect_equal_walks(const void *blob, int size) {
  for (int offset = -5; offset < size + 9; offset++) {
    int next = 1, expected_next = 1;
    ASSERT_EQ(fdt_next_tag(blob, offset, &next), __real_fdt_next_tag(blob, offset, &expected_next)) << offset;
    ASSERT_EQ(next, expected_next) << offset;
    int depth = 1, expected_depth = 1;
    ASSERT_EQ(fdt_next_node(blob, offset, &depth), __real_fdt_next_node(blob, offset, &expected_depth)) << offset;
    ASSERT_EQ(depth, expected_depth) << offset;
    ASSERT_EQ(fdt_next_node(blob, offset, nullptr), __real_fdt_next_node(blob, offset, nullptr)) << offset;
  }
}

TEST(FdtWalk, MatchesLibfdtEvenForDamagedTrees) {
  auto tree = compile_tree(R"( status = "okay"; bus@12 { reg = <1>; empty; leaf { }; }; last { }; )");
  auto *blob = reinterpret_cast<u8 *>(tree.data());
  // Read before anything is damaged, so the range of offsets stays the same when the header's own
  // size is changed below.
  const int size = int(fdt_size_dt_struct(blob));
  expect_equal_walks(blob, size);
  for (u8 &damaged : std::span(blob + fdt_off_dt_struct(blob), size_t(size))) {
    SCOPED_TRACE(&damaged - blob);
    const u8 old = damaged;
    // 1, 2, 3, 4 and 9 turn into other valid tags when they land in the last byte of a big-endian
    // tag.
    for (u8 value : {0, 1, 2, 3, 4, 9, 0x7f, 0xff}) {
      damaged = value;
      expect_equal_walks(blob, size);
    }
    damaged = old;
  }
  const struct {
    int word;
    u32 value;
  } headers[] = {{1, 60}, {1, 90}, {2, 0x7fffffff}, {2, 41}, {5, 16}, {9, 0}, {9, 3}, {9, 30}, {9, 0xffffffff}};
  for (auto [word, value] : headers) {
    SCOPED_TRACE(testing::Message() << "word " << word << " of the header: " << value);
    // Words 1, 2, 5 and 9 hold the total size, the structure block's offset, the version and the
    // structure block's size.
    be32 &damaged = reinterpret_cast<be32 *>(blob)[word];
    const be32 old = std::exchange(damaged, value);
    expect_equal_walks(blob, size);
    damaged = old;
  }
}

}  // namespace
}  // namespace tarn
