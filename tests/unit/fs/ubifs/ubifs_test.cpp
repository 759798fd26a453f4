// Tests UBIFS volumes made by mkfs.ubifs.
#include "fs/ubifs/ubifs.h"

#include <functional>

#include <gtest/gtest.h>

#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

using Shape = UbifsVolume::Shape;

// Each block of the data can be compressed, but only partly.
std::string mixed(size_t size, unsigned seed) {
  std::string text = sample(size, seed);
  for (size_t i = 0; i < size; i++) {
    // Of every 3000 bytes, the first 1000 stay as sample() made them and the rest become runs of
    // 50 equal letters: byte 1000 is 'a', byte 1050 'b'. A block of 4096 bytes therefore has both
    // kinds.
    if (i / 1000 % 3) text[i] = char('a' + i / 50 % 20);
  }
  return text;
}

Files tree() {
  Files files{{"boot/kernel", mixed(700'000, 1)},
              {"boot/small", "hello\n"},
              {"empty", ""},
              {"exact", mixed(8192, 2)},
              {"@to_kernel", "boot/kernel"}};
  // All these names share their first four bytes, so with "-k test" they have the same hash.
  for (int i = 0; i < 150; i++) files["many/same" + std::to_string(i)] = std::to_string(i);
  return files;
}

// The hash function of "-k test" only uses the first four bytes of a name, so that many names collide.
TEST(Ubifs, FilesOfTheToolsImagesAreReadByteForByte) {
  const FakeFlash::Geometry nor{.type = MTD_NORFLASH, .block = 65536, .page = 1, .blocks = 96};
  for (const Shape &shape : {
           Shape{.mkfs_options = "-x lzo"},
           Shape{.mkfs_options = "-x zlib"},
           Shape{.mkfs_options = "-x none -k test"},
           Shape{.mkfs_options = "-x favor_lzo -k test -f 3"},
           Shape{.flash = nor, .mkfs_options = "-x lzo"},
           Shape{.flash = nor, .mkfs_options = "-x zlib -m 16"},  // for chips that have an ECC
       }) {
    SCOPED_TRACE(shape.mkfs_options);
    const Files files = tree();
    UbifsVolume volume{files, shape};
    ASSERT_TRUE(volume.mount()) << console_output;
    for (const auto &[path, data] : files) {
      const std::string &expected = path == "@to_kernel" ? files.at("boot/kernel") : data;
      ASSERT_TRUE(volume.read(path.substr(path[0] == '@')) == expected) << path << console_output;
    }
    std::string listing = volume.list("/many");
    EXPECT_EQ(std::count(listing.begin(), listing.end(), '\n'), 150) << listing;
    // This name has the same hash as the 150 others under "-k test", so the lookup must compare
    // whole names.
    EXPECT_EQ(volume.read("many/same150"), "(none)");
  }
}

std::string message_of(const std::function<void()> &action) {
  console_output.clear();
  action();
  return console_output;
}

TEST(Ubifs, PathsLinksHolesAndPartsOfFiles) {
  std::string holes(40'000, 0);
  // The bytes lie in blocks 0, 4 and 9 of 4096 bytes; the other seven blocks hold only zeros.
  holes[0] = holes[20'000] = holes[39'999] = 'x';
  const std::string text = mixed(5000, 3);
  Files files{{"boot/text", text},
              {"holes", holes},
              {"@absolute", "/boot/text"},
              {"@boot/relative", "text"},
              {"@chain0", "holes"},
              {"@loop", "loop"},
              {"@dir", "/boot"},
              {"@slash", "/"},
              {"@long", std::string(64, 'a')},
              {"deep/er/file", "deep"},
              {"@deep/er/up", "../../boot/./text"}};
  // chain8 leads to "holes" through nine links, which still opens, while the ten links of chain9
  // are too many.
  for (int i = 1; i < 10; i++) files["@chain" + std::to_string(i)] = "chain" + std::to_string(i - 1);
  UbifsVolume volume{files, {.mkfs_options = "-x lzo"}};
  ASSERT_TRUE(volume.mount()) << console_output;

  // Repeated slashes are skipped, relative targets start at the folder of their link, and ".." in
  // the root stays there.
  const struct {
    const char *path;
    const std::string &content;
  } found[] = {{"//boot///text/", text}, {"absolute", text},       {"boot/relative", text},
               {"dir/relative", text},   {"slash/dir/text", text}, {"holes", holes},
               {"chain8", holes},        {"deep/er/up", text},     {"../deep/er/../../boot/./text", text},
               {"dir/../holes", holes}};
  for (auto &c : found) EXPECT_TRUE(volume.read(c.path) == c.content) << c.path;
  // Extra slashes are allowed, so these 132 characters fail for their length alone.
  const std::string too_long = "boot/" + std::string(123, '/') + "text";
  for (const char *path : {"chain9", "loop", "long", "boot/text2", "tex", "boot/text/x", "boot/text/../text",
                           "dir/er/../up", too_long.c_str()}) {
    EXPECT_EQ(volume.read(path), "(none)") << path;
  }
  EXPECT_EQ(message_of([] { EXPECT_EQ(UbifsFileSystem{}.size("chain9").error(), -ELOOP); }),
            "Symlink recursion, aborting\n");

  EXPECT_EQ(volume.read("boot/text", 4096), text.substr(4096));
  EXPECT_EQ(volume.read("boot/text", 0, 1001), text.substr(0, 1001));
  // Takes all of block 4, with its 'x' at 20,000, and 904 bytes of block 5, which is all zeros.
  EXPECT_EQ(volume.read("holes", 16384, 5000), holes.substr(16384, 5000));
  EXPECT_EQ(volume.read("boot"), "(unreadable)");  // a directory
  EXPECT_EQ(message_of([&] { EXPECT_EQ(volume.read("boot/text", 4097), "(unreadable)"); }),
            "ubifs: Error offset must be a multiple of 4096\n");
  // 8192 is a multiple of 4096 but past the end, so this meets the second check; read() passes an
  // empty buffer in this case.
  EXPECT_EQ(message_of([&] { EXPECT_EQ(volume.read("boot/text", 8192), "(unreadable)"); }),
            "ubifs: Error offset (8192) > file-size (5000)\n");
  EXPECT_EQ(volume.list("boot/text"), "");
}

TEST(Ubifs, VolumeNamesAndSecondMounts) {
  UbifsVolume volume{{{"file", "x"}}, {}};
  // Numbers may be octal or hexadecimal. Each mount replaces the one before, without an unmount in
  // between.
  for (const char *name : {"ubi0:boot", "ubi0!boot", "ubi:boot", "ubi0", "ubi0_0", "ubi0x0_0", "ubi00_0x0"}) {
    EXPECT_EQ(cmd_ubifs_mount(name), 0) << name;
    EXPECT_EQ(volume.read("file"), "x");
  }
  // "ubi0_08" fails because 8 is no octal digit.
  for (const char *name :
       {"", "ubi", "ubi0:", "ubi0_", "ubi0_1x", "ubi0_0x", "ubi0x", "ubi0x:boot", "ubi0_08", "ubix", "ubi:", "boot"}) {
    std::string expected = std::string{"Error reading superblock on volume '"} + name + "' errno=-22!\n";
    std::string output = message_of([&] { EXPECT_EQ(cmd_ubifs_mount(name), 1); });
    EXPECT_TRUE(output.ends_with(expected)) << output;
    // A failed mount also leaves the earlier volume unmounted.
    EXPECT_FALSE(ubifs_is_mounted());
  }
  // The number is 2^32, which would pass for device 0 if it were cut to 32 bits.
  EXPECT_NE(message_of([] { (void)cmd_ubifs_mount("ubi4294967296_0"); }).find("errno=-22"), std::string::npos);
}

// The checksums of file data are normally not verified, but they must be if the flash memory reports an uncorrectable
// error.
TEST(Ubifs, UncorrectableDataIsNeverReturnedAsGood) {
  const std::string text = sample(50'000, 1);
  // Without compression, the text can be found in the flash as it is.
  UbifsVolume volume{{{"file", text}}, {.mkfs_options = "-x none"}};
  ASSERT_TRUE(volume.mount()) << console_output;
  // 20,480 is the start of block 5, the page that the error message below names.
  auto found = std::search(volume.flash.data.begin(), volume.flash.data.end(), text.begin() + 20'480,
                           text.begin() + 20'500, [](u8 a, char b) { return a == u8(b); });
  ASSERT_NE(found, volume.flash.data.end());
  volume.flash.unreadable_pages.insert(align_down(u64(found - volume.flash.data.begin()), 2048));
  EXPECT_TRUE(volume.read("file") == text) << "the error didn't affect the data";
  *found ^= 1;
  // The checksum no longer matches now that a bit has changed, so the read must fail.
  EXPECT_TRUE(volume.read("file") == "(unreadable)");
  EXPECT_NE(console_output.find("cannot read page 5 of inode"), std::string::npos) << console_output;
}

TEST(Ubifs, AnIncompleteListingIsAnError) {
  UbifsVolume volume{{{"file", "x"}}, {}};
  ASSERT_TRUE(volume.mount()) << console_output;
  EXPECT_EQ(UbifsFileSystem{}.list("/"), 0);
  // The second mount starts afresh, so the next listing must read the flash after it is
  // overwritten.
  ASSERT_TRUE(volume.mount()) << console_output;
  std::ranges::fill(volume.flash.data, 0);
  EXPECT_NE(UbifsFileSystem{}.list("/"), 0);
}

// Mounting only reads the last commit and the journal after it, however much data is on the volume.
TEST(Ubifs, MountingReadsTheJournalOnly) {
  u64 read[2];
  for (int i : {0, 1}) {
    Files files{{"small", "x"}};
    if (i) files["large"] = sample(5'000'000, 1);
    UbifsVolume volume{files, {.mkfs_options = "-x none"}};
    // Attaching has already read from the flash, and only the mount is to be counted.
    volume.flash.bytes_read = 0;
    ASSERT_TRUE(volume.mount()) << console_output;
    read[i] = volume.flash.bytes_read;
  }
  // The slack of 20,000 bytes is small next to the 5,000,000 bytes of data that the second volume
  // adds.
  EXPECT_LT(read[1], read[0] + 20'000);
}

}  // namespace
}  // namespace tarn
