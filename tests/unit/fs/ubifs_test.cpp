// UBIFS volumes as mkfs.ubifs makes them.
#include "fs/ubifs/ubifs.h"

#include <gtest/gtest.h>

#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

using Shape = UbifsVolume::Shape;

// Compresses somewhat, so that blocks of all kinds occur.
std::string mixed(size_t size, unsigned seed) {
  std::string text = sample(size, seed);
  for (size_t i = 0; i < size; i++) {
    // Of every 3000 bytes, the first 1000 stay as sample() made them. The other 2000 become runs
    // of 50 equal letters: bytes 1000 to 1049 are 'a', the next 50 are 'b'.
    if (i / 1000 % 3) text[i] = char('a' + i / 50 % 20);
  }
  return text;
}

Files tree() {
  // The sizes cover the borders of UBIFS's blocks of 4096 bytes: 700,000 ends within a block, 8192
  // at the end of the second one, and an empty file has none. An '@' before a name marks a link,
  // whose data is the target's path.
  Files files{{"boot/kernel", mixed(700'000, 1)},
              {"boot/small", "hello\n"},
              {"empty", ""},
              {"exact", mixed(8192, 2)},
              {"@to_kernel", "boot/kernel"}};
  // Each file holds its own number, so that taking one name for another shows in the data.
  for (int i = 0; i < 150; i++) files["many/same" + std::to_string(i)] = std::to_string(i);
  return files;
}

// Names whose first four bytes agree collide with the second hash.
TEST(Ubifs, FilesOfTheToolsImagesAreReadByteForByte) {
  const FakeFlash::Geometry nor{.type = MTD_NORFLASH, .block = 65536, .page = 1, .blocks = 96};
  for (const Shape &shape : {
           Shape{.mkfs_options = "-x lzo"},
           Shape{.mkfs_options = "-x zlib"},
           Shape{.mkfs_options = "-x none -k test"},
           Shape{.mkfs_options = "-x favor_lzo -k test -f 3"},
           Shape{.flash = nor, .mkfs_options = "-x lzo"},
       }) {
    SCOPED_TRACE(shape.mkfs_options);
    const Files files = tree();
    UbifsVolume volume{files, shape};
    ASSERT_TRUE(volume.mount()) << console_output;
    for (const auto &[path, data] : files) {
      const std::string &expected = path == "@to_kernel" ? files.at("boot/kernel") : data;
      // The '@' isn't part of the name on the volume. Comparing inside ASSERT_TRUE keeps a failure
      // from printing 700,000 bytes.
      ASSERT_TRUE(volume.read(path.substr(path[0] == '@')) == expected) << path << console_output;
    }
    std::string listing = volume.list("/many");
    EXPECT_EQ(std::count(listing.begin(), listing.end(), '\n'), 150) << listing;
    // This name shares its first four bytes with 150 existing ones, yet must not be taken for any
    // of them.
    EXPECT_EQ(volume.read("many/same150"), "(none)");
  }
}

}  // namespace
}  // namespace tarn
