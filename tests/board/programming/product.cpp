// See product.h.
#include "tests/board/programming/product.h"

#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "simboard/soc/system/tamp.h"
#include "tests/board/usb/dfu_host.h"

namespace tarn {

using simboard::Emmc;
using simboard::Image;

namespace {

// Supplies the layout and images that the programming tests send, and checks the eMMC afterwards.
// product() pairs this layout with an image for each phase that has something to write.
// expect_programmed() looks for the images at their offsets, has sgdisk judge the partition table,
// and starts a board from the card. Phases, offsets and names are repeated in these checks, so
// they have to change together.
constexpr char kLayout[] =
    "#Opt\tId\tName\tType\tIP\tOffset\r\n"
    "-\t0x01\tfsbl-boot\tBinary\tnone\t0\r\n"
    "P\t0x04\tfsbl1\tBinary\tmmc1\tboot1\r\n"
    "P\t0x05\tfsbl2\tBinary\tmmc1\tboot2\r\n"
    "P\t0x06\tfip-a\tFIP\tmmc1\t1048576\r\n"
    "PE\t0x07\tempty\tBinary\tmmc1\t1572864\r\n"
    "PED\t0x08\tq-tarn-env\tENV\tmmc1\t2097152\r\n"
    "# The system.\r\n"
    "P\t0x10\tbootfs\tSystem\tmmc1\t3145728\r\n"
    "P\t0x11\trootfs\tFileSystem\tmmc1\t5242880\r\n";

// Has mke2fs build an ext4 image of 96 KiB from a folder that holds the kernel and its menu. The
// folder must exist until the image has been read, and is deleted then.
std::string boot_file_system() {
  const std::string folder = testing::TempDir() + "product-" + std::to_string(getpid());
  output_of("mkdir -p " + folder + "/root/extlinux && cp " GUEST_PROGRAMS "/kernel.bin " + folder + "/root/Image");
  std::ofstream(folder + "/root/extlinux/extlinux.conf")
      << "default it\nlabel it\n  linux /Image\n  append root=programmed\n";
  output_of("cd " + folder +
            " && truncate -s 96K fs && /usr/sbin/mke2fs -q -b 1024 -N 16 -O ^has_journal,^resize_inode"
            " -t ext4 -d root fs");
  Bytes image = simboard::read_file(folder + "/fs");
  std::filesystem::remove_all(folder);
  return {reinterpret_cast<const char *>(image.data()), image.size()};
}

std::string stored(Image &image, uint64_t offset, size_t length) {
  std::string data(length, '\0');
  image.read(offset, std::as_writable_bytes(std::span(data)));
  return data;
}

}  // namespace

const Product &product() {
  // Built on the first call and kept, so later calls don't run the tools again.
  static const Product product = {kLayout,
                                  {{0x04, pattern(3000, 4)},
                                   {0x05, pattern(5001, 5)},
                                   {0x06, pattern(9000, 6)},
                                   {0x10, boot_file_system()},
                                   {0x11, pattern(2048, 17)}}};
  return product;
}

// The fill of 0xee tells untouched areas from erased ones, which read as zero.
std::shared_ptr<Emmc> blank_emmc() { return std::make_shared<Emmc>(Image(16 << 20, std::byte(0xee))); }

void expect_programmed(const std::shared_ptr<Emmc> &emmc) {
  auto &images = product().images;
  // The first two phases go to the eMMC's separate boot areas, the others to offsets in the user
  // area.
  constexpr struct {
    int phase;
    size_t area;
    uint64_t offset;
  } kPlaces[] = {{0x04, Emmc::kBoot1, 0},
                 {0x05, Emmc::kBoot2, 0},
                 {0x06, Emmc::kUser, 1048576},
                 {0x10, Emmc::kUser, 3145728},
                 {0x11, Emmc::kUser, 5242880}};
  for (auto &[phase, area, offset] : kPlaces)
    EXPECT_TRUE(stored(emmc->image(area), offset, images.at(phase).size()) == images.at(phase)) << phase;
  EXPECT_EQ(stored(emmc->image(), 1572864, 4), "\xee\xee\xee\xee") << "this partition must not be written";
  EXPECT_EQ(stored(emmc->image(), 2097152, 4), std::string(4, '\0')) << "this partition must be erased";
  constexpr size_t kPartitionConfiguration = 179;
  EXPECT_EQ(emmc->setting(kPartitionConfiguration), 0x50) << "boots from the second area, with an acknowledgement";

  const std::string file = testing::TempDir() + "programmed-" + std::to_string(getpid());
  emmc->image().save_as(file);
  const std::string sgdisk = "PATH=$PATH:/usr/sbin sgdisk ";
  EXPECT_NE(output_of(sgdisk + "--verify " + file).find("No problems found"), std::string::npos);
  std::string table = output_of(sgdisk + "--print " + file + " | tail -5 | awk '{print $1, $2, $3, $7}'");
  // The sectors are the layout's offsets divided by 512, as in 1048576 / 512 = 2048, and a
  // partition ends one sector before the next begins. The boot areas don't appear in this table.
  EXPECT_EQ(
      table,
      "1 2048 3071 fip-a\n2 3072 4095 empty\n3 4096 6143 q-tarn-env\n4 6144 10239 bootfs\n5 10240 31743 rootfs\n");
  std::string root = output_of(sgdisk + "--info=5 " + file);
  EXPECT_NE(root.find("491F6117-415D-4F53-88C9-6E0DE54DEAC6"), root.npos) << root;
  std::filesystem::remove(file);

  constexpr uint32_t kFromEmmc = 0x2200;
  // The preset boot context makes the board start as if from the eMMC. The argument expected below
  // comes from extlinux.conf in the programmed boot file system.
  Session session{{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kFromEmmc}}},
                  [&](Board &board) { board.emmc_slot().insert(emmc); }};
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);
  EXPECT_NE(session.transcript().find("append: root=programmed"), std::string::npos) << session.transcript();
}

}  // namespace tarn
