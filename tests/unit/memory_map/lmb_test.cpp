/*
 * Tests the lmb allocator, which keeps the reserved parts of RAM as a sorted list of ranges with
 * flags. Each test starts with 256 MiB of free RAM, makes reservations or allocations and compares
 * the list as text, with offsets from the start of RAM. Return values are checked as well, since
 * they tell merges, refusals and failed allocations apart. One test compares long random sequences
 * with a simple bitmap, and the last two cover reservations from the device tree and for the
 * stack.
 */
#include "memory_map/lmb.h"

#include <bitset>
#include <random>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "device_tree.h"
#include "platform.h"

namespace tarn {

// An empty hook adds no reservations, so the tests see only their own and those of the device
// tree.
void arch_lmb_reserve(lmb *) {}

namespace {

constexpr u64 kRam = 0x80000000;

class LmbTest : public testing::Test {
 protected:
  LmbTest() {
    lmb_init(&lmb_);
    EXPECT_EQ(lmb_add(&lmb_, kRam, 0x10000000), 0);
    // Some tests compare the whole output, so it must start out empty.
    console_output.clear();
  }
  std::string reserved() const {
    std::string text;
    for (ulong i = 0; i < lmb_.reserved.cnt; i++) {
      const lmb_property &range = lmb_.reserved.region[i];
      char line[64];
      // A '!' marks a range with any flag set: "4000+1000! " is one page at offset 0x4000.
      std::snprintf(line, sizeof line, "%lx+%lx%s ", range.base - kRam, range.size, range.flags ? "!" : "");
      text += line;
    }
    return text;
  }
  lmb lmb_;
};

TEST_F(LmbTest, MergesNeighboursWithEqualFlags) {
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x1000, 0x1000), 0);
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x3000, 0x1000), 0);
  EXPECT_EQ(lmb_reserve_flags(&lmb_, kRam + 0x4000, 0x1000, LMB_NOMAP), 0);
  // The range closes the gap between 0x1000 and 0x3000. The result counts the merges: two here,
  // and one for the next range, which has a neighbour on one side only. The page at 0x4000 touches
  // it as well but has other flags, so it stays separate.
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x2000, 0x1000), 2);
  EXPECT_EQ(reserved(), "1000+3000 4000+1000! ");
  EXPECT_EQ(lmb_reserve(&lmb_, kRam, 0x1000), 1);
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x1000, 0x1000), 0) << "reserved already";
  // A range that is reserved already can't be reserved again with other flags. The next call is
  // refused because it covers reserved and free memory alike.
  EXPECT_EQ(lmb_reserve_flags(&lmb_, kRam + 0x1000, 0x1000, LMB_NOMAP), -1);
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x3000, 0x8000), -1);
  EXPECT_EQ(reserved(), "0+4000 4000+1000! ");
  // Freeing the middle of a range splits it in two.
  EXPECT_EQ(lmb_free(&lmb_, kRam + 0x1000, 0x1000), 0);
  EXPECT_EQ(lmb_free(&lmb_, kRam + 0x3000, 0x2000), -1) << "two reservations";
  EXPECT_EQ(reserved(), "0+1000 2000+2000 4000+1000! ");
}

TEST_F(LmbTest, FullListLosesNothing) {
  // The ranges leave gaps between them, so none merge and all 32 entries are used.
  for (u64 i = 0; i < 32; i++) EXPECT_EQ(lmb_reserve(&lmb_, kRam + i * 0x10000, 0x8000), 0);
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x1000000, 0x1000), -1);
  std::string before = reserved();
  EXPECT_EQ(lmb_free(&lmb_, kRam + 0x1000, 0x1000), -1) << "both halves would need an entry";
  EXPECT_EQ(reserved(), before);
}

TEST_F(LmbTest, Allocates) {
  // Memory is taken from the top: 0x10000000 - 0x1800 = 0xfffe800, rounded down to 0xfffe000. Only
  // the start is rounded, so the reservation ends at 0xffff800 and the bytes above it stay free,
  // as checked below.
  EXPECT_EQ(lmb_alloc(&lmb_, 0x1800, 0x1000), kRam + 0xfffe000);
  // The limit is the end of the range, not its start: 0x2800 - 0x1000 = 0x1800, rounded down to
  // 0x1000. The same call then finds the page below. After that nothing is left under 0x2000, and
  // 0 reports the failure.
  EXPECT_EQ(lmb_alloc_base(&lmb_, 0x1000, 0x1000, kRam + 0x2800), kRam + 0x1000);
  EXPECT_EQ(lmb_alloc_base(&lmb_, 0x1000, 0x1000, kRam + 0x2800), kRam);
  EXPECT_EQ(lmb_alloc_base(&lmb_, 0x1000, 0x1000, kRam + 0x2000), 0u);
  EXPECT_EQ(console_output, "ERROR: Failed to allocate 0x1000 bytes below 0x80002000.\n");
  EXPECT_EQ(lmb_alloc_base(&lmb_, 0x1000, 0x1000, 0x1000), 0u);

  EXPECT_EQ(lmb_get_free_size(&lmb_, kRam + 0x1fff), 0u);
  // The free size ends where the next reservation begins, here at 0xfffe000.
  EXPECT_EQ(lmb_get_free_size(&lmb_, kRam + 0xfffd000), 0x1000u);
  EXPECT_EQ(lmb_get_free_size(&lmb_, kRam + 0xffffff0), 0x10u);
  EXPECT_EQ(lmb_get_free_size(&lmb_, kRam - 1), 0u);

  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0x3000, 0x1000), kRam + 0x3000);
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0x3800, 0x800), kRam + 0x3800) << "within a reservation";
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0x3800, 0x1000), 0u) << "across its end";
  // The second byte would lie beyond the end of RAM.
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0xfffffff, 2), 0u);
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam - 0x1000, 0x2000), 0u);
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0x5000, -0x800ul), 0u) << "the end wraps around to just below the start";
  EXPECT_EQ(lmb_reserve(&lmb_, kRam + 0x5000, -0x800ul), -1);
  EXPECT_EQ(lmb_alloc_addr(&lmb_, kRam + 0x5000, 0), kRam + 0x5000) << "an empty file";
}

// Random reservations and releases of pages, compared with a bitmap.
TEST_F(LmbTest, AgreesWithABitmap) {
  // 24 pages form at most 12 separate ranges, so the list of 32 entries is never full, and a
  // refusal can only come from the range itself.
  constexpr int kPages = 24;
  // The fixed seed repeats the same sequence in each run.
  std::mt19937 random{7};
  std::bitset<kPages> taken;
  for (int round = 0; round < 20000; round++) {
    u64 first = random() % kPages, count = 1 + random() % 4;
    // Cuts the range at the last page, so the bitmap can represent all of it.
    count = std::min<u64>(count, kPages - first);
    std::bitset<kPages> range{((1ul << count) - 1) << first};
    u64 base = kRam + first * 0x1000, size = count * 0x1000;
    if (random() % 2) {
      bool free = (taken & range).none(), inside = (taken & range) == range;
      // A range must be entirely free or entirely reserved; a mixture is refused. Successful calls
      // may return a count of merges, hence the >= 0.
      ASSERT_EQ(lmb_reserve(&lmb_, base, size) >= 0, free || inside);
      if (free) taken |= range;
    } else {
      bool inside = (taken & range) == range;
      // All ranges have the same flags and neighbours merge, so pages that are all taken always
      // lie in one entry and can be freed together.
      ASSERT_EQ(lmb_free(&lmb_, base, size), inside ? 0 : -1);
      if (inside) taken &= ~range;
    }
    std::bitset<kPages> listed;
    u64 end = 0;
    for (ulong i = 0; i < lmb_.reserved.cnt; i++) {
      const lmb_property &entry = lmb_.reserved.region[i];
      // An entry that starts exactly at the end of the last one would be an unmerged neighbour, so
      // the comparison is strict.
      ASSERT_GT(entry.base, end) << "must be sorted, and adjacent ranges merged";
      end = entry.base + entry.size;
      for (u64 page = entry.base; page < end; page += 0x1000) listed.set((page - kRam) / 0x1000);
    }
    ASSERT_EQ(listed, taken);
  }
}

TEST_F(LmbTest, TakesReservationsFromTheDeviceTree) {
  auto blob = compile_tree(R"(
    #address-cells = <1>; #size-cells = <1>;
    reserved-memory { #address-cells = <1>; #size-cells = <1>; ranges;
      a@1000 { reg = <0x80001000 0x1000>; }; b@3000 { reg = <0x80003000 0x1000>; no-map; };
      off@5000 { reg = <0x80005000 0x1000>; status = "disabled"; }; pool { size = <0x1000>; };
      clash@1000 { reg = <0x80001000 0x3000>; }; };)");
  bd_info board = {};
  board.bi_dram[0] = {kRam, 0x100000};
  // `clash` covers 0x1000 to 0x4000. Its first page belongs to `a` and its last to `b`, so only
  // the page at 0x2000 is new, and it merges with `a`. The disabled node and the pool without an
  // address add nothing.
  lmb_init_and_reserve(&lmb_, &board, blob.data());
  EXPECT_EQ(reserved(), "1000+2000 3000+1000! ") << "the free part of an overlapping region must be reserved, too";
  EXPECT_EQ(console_output, "ERROR: reserving fdt memory region failed (addr=80001000 size=3000 flags=0)\n");
  console_output.clear();
  lmb_dump_all_force(&lmb_);
  EXPECT_EQ(console_output,
            "lmb_dump_all:\n memory.cnt = 0x1 / max = 0x2\n"
            " memory[0]\t[0x80000000-0x800fffff], 0x00100000 bytes flags: 0\n"
            " reserved.cnt = 0x2 / max = 0x20\n"
            " reserved[0]\t[0x80001000-0x80002fff], 0x00002000 bytes flags: 0\n"
            " reserved[1]\t[0x80003000-0x80003fff], 0x00001000 bytes flags: 4\n");
}

TEST_F(LmbTest, ReservesTheStackAndAllMemoryAboveIt) {
  bd_info board = {};
  board.bi_dram[0] = {kRam, 0x10000000};
  // gd is shared with the other tests, so the old pointer is put back at the end.
  bd_info *old = std::exchange(gd->bd, &board);
  // The reservation begins 0x4000 below the stack pointer, at 0x8004000 - 0x4000 = 0x8000000, and
  // ends at the given 0x9000000.
  arch_lmb_reserve_generic(&lmb_, kRam + 0x8004000, kRam + 0x9000000, 0x4000);
  EXPECT_EQ(reserved(), "8000000+1000000 ");
  gd->bd = old;
}

}  // namespace
}  // namespace tarn
