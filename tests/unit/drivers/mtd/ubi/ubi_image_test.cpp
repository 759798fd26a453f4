// Images made by the ordinary host tools.
#include <algorithm>

#include "ubi_flash.h"

namespace tarn {
namespace {

constexpr char kVolumes[] = R"([kernel]
mode=ubi
image=@kernel@
vol_id=3
vol_type=static
vol_name=kernel

[root]
mode=ubi
image=@root@
vol_id=0
vol_size=600KiB
vol_type=dynamic
vol_name=root file system

[rest]
mode=ubi
vol_id=1
vol_size=1
vol_type=dynamic
vol_name=rest
vol_flags=autoresize
)";

std::vector<u8> start_of(std::vector<u8> content, size_t size) {
  content.resize(size);
  return content;
}

struct UbiImage : UbiTest {
  explicit UbiImage(FakeFlash::Geometry geometry = kNand) : UbiTest{geometry} {}

  void volumes_are_whole() {
    auto kernel = noise(300'000), root = noise(200'001, 2);
    load_image(kVolumes, {{"kernel", kernel}, {"root", root}});
    ASSERT_TRUE(attach());
    EXPECT_EQ(run("ubi list"), "0: root file system\n1: rest\n3: kernel\n");
    EXPECT_TRUE(read("kernel") == kernel);
    EXPECT_TRUE(start_of(read("root file system"), root.size()) == root);
    // The last volume gets all space that is left, but only at the first attach.
    int size = ubi_find_volume("rest")->reserved_pebs;
    EXPECT_GT(size, 18);
    // Only Linux's fastmaps need some of it.
    EXPECT_EQ(ubi_current_device()->avail_pebs + ubi_current_device()->beb_rsvd_pebs, 2);
    long operations = flash.operations;
    flash.bytes_read = 0;
    ASSERT_TRUE(attach());
    // Only two headers of each block and the volume table are read.
    EXPECT_LE(flash.bytes_read,
              flash.data.size() / flash.mtd.erasesize * (64 + std::max(64u, flash.mtd.writesize)) + 2 * 22528);
    EXPECT_EQ(ubi_find_volume("rest")->reserved_pebs, size);
    EXPECT_EQ(flash.operations, operations);
    run("ubi remove rest; ubi create rest");
    EXPECT_EQ(ubi_find_volume("rest")->reserved_pebs, size);
  }
};
struct UbiImageOnNor : UbiImage {
  UbiImageOnNor() : UbiImage{kNor} {}
};

TEST_F(UbiImage, VolumesAreWhole) { volumes_are_whole(); }
TEST_F(UbiImageOnNor, VolumesAreWhole) { volumes_are_whole(); }

// The first attach erases the rest of the flash and gives it to a volume. The power fails while it does so, and again
// during the recovery.
TEST_F(UbiImage, PowerCutsAtTheFirstAttachDoNoHarm) {
  auto kernel = noise(300'000), root = noise(200'001, 2);
  load_image(kVolumes, {{"kernel", kernel}, {"root", root}});
  const auto image = flash.data;
  ASSERT_TRUE(attach());
  const int size = ubi_find_volume("rest")->reserved_pebs;
  const long operations = flash.operations;
  for (long cut = 0; cut < operations; cut += 3) {
    flash.data = image;
    flash.unreadable_pages.clear();
    for (long left : {cut, cut % 17, cut % 5}) {
      flash.operations_left = left;
      flash.torn = left % 2;
      attach();
      ubi_detach();
    }
    flash.operations_left = -1;
    ASSERT_TRUE(attach()) << "after " << cut << " of " << operations;
    EXPECT_EQ(ubi_find_volume("rest")->reserved_pebs, size) << cut;
    EXPECT_TRUE(read("kernel") == kernel && start_of(read("root file system"), root.size()) == root) << cut;
  }
}

}  // namespace
}  // namespace tarn
