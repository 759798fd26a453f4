// Our steps through flat trees against those of libfdt, on good and on damaged trees.
#include <libfdt.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>

#include "device_tree.h"

extern "C" {
// When the linker wraps the plain names, these reach libfdt's own functions, while calls of the
// plain names below reach our steps.
uint32_t __real_fdt_next_tag(const void *fdt, int offset, int *next);
int __real_fdt_next_node(const void *fdt, int offset, int *depth);
int __real_fdt_first_subnode(const void *fdt, int offset);
int __real_fdt_next_subnode(const void *fdt, int offset);
int __real_fdt_parent_offset(const void *fdt, int offset);
int __real_fdt_node_offset_by_phandle(const void *fdt, uint32_t phandle);
}

namespace tarn {
namespace {

// The nine bytes of x need three bytes of padding before the next tag. Node c has its phandle in
// both the old and the new property.
constexpr char kTree[] = R"(
  a: first@1 { x = [01 02 03 04 05 06 07 08 09]; ref = <&b>; b: inner { y; }; };
  empty {};
  c: second { linux,phandle = <77>; phandle = <77>; list = <&a &c>; d: x { e: y { z {}; }; }; };
  z { phandles = <&d &e>; phandle = <9>; };)";

void compare(const void *fdt, int step) {
  // This counts up to the end of the blob, so steps are also tried from offsets in whatever
  // follows the structure block.
  int size = int(fdt_totalsize(fdt) - fdt_off_dt_struct(fdt));
  for (int offset = -4; offset <= size + 4; offset += step) {
    SCOPED_TRACE(offset);
    int ours, theirs, our_depth = 1, their_depth = 1;
    if (offset % 4 == 0) {
      ASSERT_EQ(fdt_next_tag(fdt, offset, &ours), __real_fdt_next_tag(fdt, offset, &theirs));
      ASSERT_EQ(ours, theirs);
    }
    ASSERT_EQ(fdt_next_node(fdt, offset, &our_depth), __real_fdt_next_node(fdt, offset, &their_depth));
    ASSERT_EQ(our_depth, their_depth);
    ASSERT_EQ(fdt_next_node(fdt, offset, nullptr), __real_fdt_next_node(fdt, offset, nullptr));
    ASSERT_EQ(fdt_first_subnode(fdt, offset), __real_fdt_first_subnode(fdt, offset));
    ASSERT_EQ(fdt_next_subnode(fdt, offset), __real_fdt_next_subnode(fdt, offset));
    // Only what is wrong with a place that is no node may differ.
    ASSERT_EQ(std::max(fdt_parent_offset(fdt, offset), -1), std::max(__real_fdt_parent_offset(fdt, offset), -1));
  }
  // 0 and ~0u are never valid phandles, while 9 and 77 are set in the tree.
  for (uint32_t phandle : {0u, 1u, 2u, 3u, 4u, 5u, 9u, 77u, ~0u}) {
    ASSERT_EQ(fdt_node_offset_by_phandle(fdt, phandle), __real_fdt_node_offset_by_phandle(fdt, phandle)) << phandle;
  }
}

TEST(FdtWalk, AgreesWithLibfdt) {
  // Version 16 has no size of the structure block in its header. Version 3 also stores full paths
  // as node names and aligns values of eight or more bytes to 8.
  for (int version : {17, 16, 3}) {
    SCOPED_TRACE(version);
    auto blob = compile_tree(kTree, 0, version);
    compare(blob.data(), 1);
  }
}

TEST(FdtWalk, AgreesWithLibfdtOnDamagedTrees) {
  auto good = compile_tree(kTree);
  size_t size = fdt_totalsize(good.data());
  std::mt19937 random{3};
  // A failed ASSERT only leaves compare(), so the loop itself has to stop after one.
  for (int round = 0; round < 2000 && !testing::Test::HasFatalFailure(); round++) {
    SCOPED_TRACE(round);
    std::unique_ptr<std::byte[]> blob(new std::byte[size]);  // the sanitizer sees every step too far
    memcpy(blob.get(), good.data(), size);
    // One to three bytes change. The 40 bytes of the header stay intact, because compare() takes
    // its limits from them. Values below 12 include the tags 1 to 4 and 9.
    for (int change = 0; change <= round % 3; change++) blob[40 + random() % (size - 40)] = std::byte(random() % 12);
    compare(blob.get(), 4);
  }
}

}  // namespace
}  // namespace tarn
