/*
 * Runs the general heap on a private area of 1 MiB and checks that blocks stay apart, keep their
 * data and can be joined again once they are free. Each test begins with mem_malloc_init() on a
 * freshly filled area, so no blocks are carried over. One test makes random requests and keeps its
 * own record of each live block; the others try impossible sizes, a double release and sbrk()
 * calls that shrink the heap.
 */
#include "common/heap/general_heap.h"

#include <cstring>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "common/heap/heap.h"

namespace tarn {
namespace {

class GeneralHeap : public testing::Test {
 protected:
  static constexpr size_t kSize = 1 * MiB;
  void SetUp() override {
    area = static_cast<u8 *>(memalign(4096, kSize));
    // The heap must not depend on memory that happens to be zero.
    memset(area, 0xa5, kSize);
    mem_malloc_init(ulong(area), kSize);
  }
  // The area goes as a whole, so tests may leave blocks allocated.
  void TearDown() override { free(area); }
  u8 *area;
};

struct Piece {
  u8 *data;
  size_t size;
  u8 mark;
};

// Allocates, resizes and frees blocks at random. Each block is filled with its own value, which reveals overlaps and
// lost data.
TEST_F(GeneralHeap, BlocksNeverOverlapAndSpaceComesBack) {
  // A fixed seed repeats the same requests in each run, which makes a failure reproducible.
  std::mt19937 random{1};
  std::vector<Piece> pieces;
  auto check = [](const Piece &piece) {
    for (size_t i = 0; i < piece.size; i++) ASSERT_EQ(piece.data[i], piece.mark);
  };
  for (int round = 0; round < 20000; round++) {
    // Most sizes are below 300, and about one in eight is drawn from up to 39999. Zero can occur
    // as well.
    size_t size = random() % (random() % 8 ? 300 : 40000);
    u8 mark = u8(round);
    if (pieces.size() < 60 && random() % 3) {
      size_t alignment = size_t{1} << (random() % 13);
      u8 *data = static_cast<u8 *>(general_heap::allocate_aligned(alignment, size));
      // Sixty large blocks would need more than 1 MiB, so a refusal is no error here.
      if (!data) continue;
      // Even for smaller requests, blocks are aligned to 16 bytes.
      ASSERT_EQ(ulong(data) % (alignment < 16 ? 16 : alignment), 0u);
      ASSERT_TRUE(data >= area && data + size <= area + kSize);
      memset(data, mark, size);
      pieces.push_back({data, size, mark});
    } else if (!pieces.empty()) {
      size_t index = random() % pieces.size();
      Piece &piece = pieces[index];
      check(piece);
      if (random() % 2) {
        u8 *moved = static_cast<u8 *>(general_heap::resize(piece.data, size));
        // A failed resize leaves the old block in place, so its record stays as it is and is
        // checked again later.
        if (!moved) continue;
        // Only the part that both sizes share has to survive the move.
        size_t kept = size < piece.size ? size : piece.size;
        check({moved, kept, piece.mark});
        memset(moved, mark, size);
        piece = {moved, size, mark};
      } else {
        general_heap::release(piece.data);
        pieces.erase(pieces.begin() + index);
      }
    }
  }
  for (Piece &piece : pieces) {
    check(piece);
    general_heap::release(piece.data);
  }
  EXPECT_TRUE(general_heap::allocate(kSize - 4096)) << "adjacent free blocks must be merged";
}

TEST_F(GeneralHeap, ImpossibleRequestsLeaveItUsable) {
  EXPECT_FALSE(general_heap::allocate(size_t(-1)));
  EXPECT_FALSE(general_heap::allocate(size_t{1} << 63));
  // The heap needs some of the area for its own records, so a block can't fill all of it.
  EXPECT_FALSE(general_heap::allocate(kSize));
  // 4096 plus this size wraps around to 0, which must not pass for a small request.
  EXPECT_FALSE(general_heap::allocate_aligned(4096, size_t(-4096)));
  u8 *block = static_cast<u8 *>(general_heap::allocate(100));
  ASSERT_TRUE(block);
  memset(block, 7, 100);
  EXPECT_FALSE(general_heap::resize(block, kSize));
  EXPECT_EQ(block[99], 7);
  general_heap::release(block);
  // The second release is deliberate and must have no effect.
  general_heap::release(block);
  EXPECT_NE(general_heap::allocate(100), general_heap::allocate(100))
      << "a block that was freed twice must not be allocated twice";
}

TEST_F(GeneralHeap, AnInvalidShrinkChangesNothing) {
  u8 *start = static_cast<u8 *>(sbrk(4096));
  start[4095] = 9;
  // The heap has grown by 4096 bytes, so giving back 8192 would move its end below its start.
  EXPECT_EQ(sbrk(-8192), reinterpret_cast<void *>(-1));
  EXPECT_EQ(start[4095], 9);
  // A valid shrink returns the previous end. The memory given back still holds the 9, which
  // growing again has to clear.
  EXPECT_EQ(sbrk(-4096), start + 4096);
  EXPECT_EQ(static_cast<u8 *>(sbrk(4096))[4095], 0) << "sbrk() must return zeroed memory";
}

}  // namespace
}  // namespace tarn
