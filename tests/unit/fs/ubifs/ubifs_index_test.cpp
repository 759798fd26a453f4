// Tests the changes that the journal makes to the index and to the properties of eraseblocks, in memory.
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "fs/ubifs/index/lprops.h"
#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/mount.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

// Makes random changes, like those of a journal, to the index and to an ordinary map.
TEST(UbifsIndex, MatchesAnOrdinaryMap) {
  // A fanout of 3 makes index nodes split and run empty far more often than one of 8, so both
  // shapes of the tree are covered.
  for (const char *fanout : {"-f 3", "-f 8"}) {
    SCOPED_TRACE(fanout);
    UbifsVolume volume{{{"file", sample(100'000, 1)}}, {.mkfs_options = fanout}};
    ASSERT_TRUE(volume.mount()) << console_output;
    ubifs_info *c = ubifs_mounted();
    std::map<ubifs_key, int> model;
    std::mt19937 random{1};
    for (int i = 0; i < 6000; i++) {
      // Five inodes with some 200 blocks each keep the keys few, so that many additions replace a
      // key and many removals hit one.
      u32 inum = 1000 + random() % 5, block = random() % 200;
      ubifs_key key{inum, UBIFS_DATA_KEY, block};
      int place = int(random() % 1000) * 8;
      switch (random() % 8) {
        case 0:
          ASSERT_EQ(ubifs_tnc_remove(c, key), 0);
          model.erase(key);
          break;
        case 1: {
          ubifs_key last{inum, UBIFS_DATA_KEY, block + u32(random() % 50)};
          // Both ends belong to the range, hence upper_bound() in the model. From block 190, an
          // added 49 gives a last block of 239, beyond the highest block that is ever added, 208.
          ASSERT_EQ(ubifs_tnc_remove_range(c, key, last), 0);
          model.erase(model.lower_bound(key), model.upper_bound(last));
          break;
        }
        case 2:
          if (random() % 30) break;
          ASSERT_EQ(ubifs_tnc_remove_ino(c, inum), 0);
          model.erase(model.lower_bound({inum, 0, 0}), model.lower_bound({inum + 1, 0, 0}));
          break;
        default:  // in order, as files are mostly written
          for (int run = int(random() % 10); run >= 0; run--, block++) {
            key = {inum, UBIFS_DATA_KEY, block};
            ASSERT_EQ(ubifs_tnc_add(c, key, c->main_first, place, 100), 0);
            model[key] = place;
          }
      }
    }
    ubifs_tnc_position at;
    // No added key has type 0, so the lookup finds nothing and leaves the position just before the
    // first key of the model, where the walk starts.
    int found = ubifs_lookup_level0(c, {1000, 0, 0}, &at);
    ASSERT_EQ(found, 0);
    for (const auto &[key, place] : model) {
      ASSERT_EQ(ubifs_tnc_next(c, &at), 0);
      ASSERT_TRUE(at.branch().key == key);
      ASSERT_EQ(at.branch().offs, place);
      ubifs_tnc_position direct;
      ASSERT_EQ(ubifs_lookup_level0(c, key, &direct), 1);
    }
    // The added inodes have the highest numbers in the index, so nothing may follow them.
    EXPECT_EQ(ubifs_tnc_next(c, &at), -ENOENT);
    EXPECT_TRUE(volume.read("file") == sample(100'000, 1));

    // When its last branch is removed, the index is empty, and can grow again.
    ASSERT_EQ(ubifs_tnc_remove_range(c, {0, 0, 0}, {~0u, 7, ~0u}), 0);
    EXPECT_EQ(ubifs_lookup_level0(c, {1, 0, 0}, &at), 0);
    ASSERT_EQ(ubifs_tnc_add(c, {1, 0, 0}, c->main_first, 0, 200), 0);
    EXPECT_EQ(ubifs_lookup_level0(c, {1, 0, 0}, &at), 1);
  }
}

TEST(UbifsIndex, EraseblocksWithMostSpaceComeFirst) {
  UbifsVolume volume{{{"file", "x"}}, {}};
  ASSERT_TRUE(volume.mount()) << console_output;
  ubifs_info *c = ubifs_mounted();
  std::vector<ubifs_lprops> lebs(400);
  std::mt19937 random{1};
  ubifs_lpt_heap &heap = c->lpt_heap[LPROPS_FREE - 1];
  // Drops what the mount put into the heap, so that it holds only entries of lebs.
  heap.cnt = 0;
  for (size_t i = 0; i < lebs.size(); i++) {
    lebs[i] = {.free = int(1 + random() % 100) * 2048, .dirty = 0, .flags = 0, .lnum = int(i), .hpos = 0};
    lebs[i].free = std::min(lebs[i].free, c->leb_size - 2048);
    ubifs_add_to_cat(c, &lebs[i], LPROPS_FREE);
  }
  auto expect_order = [&] {
    for (int i = 0; i < heap.cnt; i++) {
      ASSERT_EQ(heap.arr[i]->hpos, i);
      // The parent of entries 5 and 6 is entry 2, and it must have at least as much free space as
      // either.
      if (i) ASSERT_LE(heap.arr[i]->free, heap.arr[(i - 1) / 2]->free);
    }
  };
  EXPECT_EQ(heap.cnt, LPT_HEAP_SZ);
  expect_order();
  for (int i = 0; i < 100; i++) {
    ubifs_lprops *lprops = heap.arr[random() % size_t(heap.cnt)];
    ubifs_change_lp(c, lprops, int(random() % 20) * 2048, LPROPS_NC, LPROPS_NC);
    expect_order();
  }
  EXPECT_LT(heap.cnt, LPT_HEAP_SZ) << "full eraseblocks must leave the heap";
  s64 dirty = c->lst.total_dirty;
  // One dirty byte counts as 8, because UBIFS rounds the amount up to the alignment of its nodes.
  ubifs_change_lp(c, heap.arr[0], LPROPS_NC, 1, LPROPS_NC);
  EXPECT_EQ(c->lst.total_dirty, dirty + 8);
  // lebs is destroyed before volume, whose destructor unmounts, so no list or heap of c may still
  // point into it.
  for (list_head *list : {&c->uncat_list, &c->empty_list, &c->freeable_list}) INIT_LIST_HEAD(list);
  heap.cnt = 0;
}

}  // namespace
}  // namespace tarn
