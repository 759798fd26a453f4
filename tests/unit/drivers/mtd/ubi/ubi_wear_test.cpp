// Flash that wears out, bit by bit and block by block.
#include <algorithm>

#include "env/env.h"
#include "lib/error_codes.h"
#include "ubi_flash.h"

namespace tarn {
namespace {

struct UbiWear : UbiTest {
  // Both volumes hold the same content, in 0x50000 = 327680 bytes each. Results are not checked
  // here, but a failure shows when a test calls intact().
  explicit UbiWear(FakeFlash::Geometry geometry = kNand) : UbiTest{geometry} {
    attach();
    try_run("ubi create static 50000 s; ubi create dynamic 50000");
    write("static", content);
    write("dynamic", content);
  }
  // Compares just the beginning, because a dynamic volume returns more bytes than were written.
  bool intact(const char *volume) {
    auto found = read(volume);
    return found.size() >= content.size() && std::equal(content.begin(), content.end(), found.begin());
  }
  const std::vector<u8> content = noise(200'000);
};
struct UbiWearOnNor : UbiWear {
  UbiWearOnNor() : UbiWear{kNor} {}
};

TEST_F(UbiWear, DataLeavesABlockThatNeedsCorrection) {
  for (const char *volume : {"static", "dynamic", "layout volume"}) {
    // UBI keeps its volume table in an internal volume, found at index 128 behind the slots for
    // users' volumes. It is read during an attach, so that is what has to trigger its move.
    bool layout = !strcmp(volume, "layout volume");
    const int old = layout ? ubi_current_device()->volumes[128]->eba_tbl[0] : peb_of(volume);
    flash.weak_blocks = {u32(old)};
    if (layout) EXPECT_TRUE(attach());
    else EXPECT_TRUE(intact(volume));
    const int now = layout ? ubi_current_device()->volumes[128]->eba_tbl[0] : peb_of(volume);
    EXPECT_NE(now, old) << volume;
    flash.weak_blocks.clear();
    EXPECT_TRUE(attach());
    EXPECT_TRUE(intact("static") && intact("dynamic"));
  }
}

TEST_F(UbiWear, BlocksAreNotMovedEndlesslyIfAllNeedCorrection) {
  // Data that is moved lands on another block that needs correction, so moving could go on
  // forever. The limit of 4 * 64 * 6 = 1536 operations proves that it stops.
  for (u32 block = 0; block < kNand.blocks; block++) flash.weak_blocks.insert(block);
  flash.operations = 0;
  EXPECT_TRUE(intact("static") && intact("dynamic"));
  EXPECT_LT(flash.operations, 4 * 64 * 6);
}

TEST_F(UbiWear, UncorrectableDataIsCheckedByChecksum) {
  const int static_peb = peb_of("static"), dynamic_peb = peb_of("dynamic");
  // The page reports an error, but its bytes are still right. The checksum of a static volume
  // proves that, so the read succeeds and the block is set aside as erroneous.
  flash.unreadable_pages = {u64(static_peb) * kNand.block + 8192};
  EXPECT_TRUE(intact("static"));
  EXPECT_EQ(ubi_current_device()->wl_entries[static_peb].place, WlPlace::erroneous);
  env_set("filesize", nullptr);

  // A dynamic volume has no checksum that could vouch for the data, so the same error makes the
  // read fail.
  flash.unreadable_pages = {u64(dynamic_peb) * kNand.block + 8192};
  EXPECT_FALSE(intact("dynamic"));
  flash.unreadable_pages = {u64(peb_of("static")) * kNand.block + 8192};
  *at(peb_of("static"), 8200) ^= 1;
  // Byte 8200 lies in the unreadable page that starts at 8192. Now that it is changed, the
  // checksum must reject the data, and a failed read must not set "filesize", which was cleared
  // above.
  EXPECT_FALSE(intact("static"));
  EXPECT_EQ(env_get("filesize"), nullptr);
}

TEST_F(UbiWear, WornBlocksAreRetiredAndReplaced) {
  const int good = ubi_current_device()->good_peb_count;
  for (u32 pnum = 0; pnum < kNand.blocks; pnum += 7) {
    // Wears out free blocks, so the existing data is not affected and the failures come when UBI
    // picks these blocks for new data.
    if (ubi_current_device()->wl_entries[pnum].place == WlPlace::free) flash.worn_blocks.insert(pnum);
  }
  for (int i = 0; i < 12; i++) ASSERT_EQ(write("static", content) + write("dynamic", content), 0);
  EXPECT_TRUE(intact("static") && intact("dynamic"));
  EXPECT_GE(flash.bad_blocks.size(), 3u);
  // No healthy block may be retired by mistake.
  EXPECT_TRUE(std::ranges::includes(flash.worn_blocks, flash.bad_blocks));
  EXPECT_EQ(ubi_current_device()->good_peb_count, good - int(flash.bad_blocks.size()));
  EXPECT_TRUE(attach());
  EXPECT_TRUE(intact("static") && intact("dynamic"));
}

TEST_F(UbiWear, AFailedWriteMovesTheWholeLeb) {
  run("ubi create v 100");
  ubi_volume *vol = ubi_find_volume("v");
  ASSERT_EQ(ubi_eba_write_leb(vol->ubi, vol, 0, content.data(), 0, 4096), 0);
  const int old = peb_of("v");
  flash.worn_blocks = {u32(old)};
  // The second write goes to offset 4096 of the same block, which now fails. UBI has to bring the
  // earlier 4096 bytes along with the 2048 new ones, so 6144 bytes are compared at the end.
  ASSERT_EQ(ubi_eba_write_leb(vol->ubi, vol, 0, content.data() + 4096, 4096, 2048), 0);
  EXPECT_NE(peb_of("v"), old);
  EXPECT_TRUE(flash.bad_blocks.contains(u32(old)));
  EXPECT_TRUE(attach());
  EXPECT_TRUE(std::equal(content.begin(), content.begin() + 6144, read("v").begin()));
}

TEST_F(UbiWearOnNor, WornBlocksMakeNorReadOnly) {
  // NOR flash has no marks for bad blocks, so UBI cannot retire them and becomes read-only
  // instead.
  for (u32 block = 0; block < kNor.blocks; block++) flash.worn_blocks.insert(block);
  EXPECT_NE(write("dynamic", content), 0);
  EXPECT_TRUE(intact("static"));
  EXPECT_EQ(write("static", content), EROFS);
  EXPECT_TRUE(intact("static"));  // a rejected update damages nothing
  EXPECT_EQ(try_run("ubi create more 1"), 1);
  flash.worn_blocks.clear();
  EXPECT_TRUE(attach());
  EXPECT_TRUE(intact("static"));
}

TEST_F(UbiWearOnNor, ChipsThatRefuseASecondWriteCanBeUsed) {
  flash.writes_once = true;
  flash.mtd.flags &= ~MTDF_BIT_WRITABLE;
  EXPECT_EQ(write("dynamic", content), 0);
  EXPECT_TRUE(attach());
  EXPECT_TRUE(intact("dynamic"));
}

TEST_F(UbiWear, UnchangedDataIsMovedToOftenErasedBlocks) {
  const int peb = peb_of("static");
  ubi_detach();
  for (int difference : {4095, 4096}) {
    for (u32 pnum = 0; pnum < kNand.blocks; pnum++) {
      // The block of "static" gets the erase count 100 and the others 4195 or 4196. UBI must be
      // detached, as it reads the counts when it attaches. A difference of 4095 leaves the data in
      // place, and 4096 moves it.
      forge_ec_hdr(int(pnum), [&](ubi_ec_hdr &hdr) { hdr.ec = 100 + u64(int(pnum) == peb ? 0 : difference); });
    }
    ASSERT_TRUE(attach());
    EXPECT_EQ(peb_of("static") != peb, difference == 4096);
    EXPECT_TRUE(intact("static") && intact("dynamic"));
    ubi_detach();
  }
}

}  // namespace
}  // namespace tarn
