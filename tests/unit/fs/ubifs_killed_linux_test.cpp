// Flash on which Linux was writing when its power went (tests/linux/make_killed_flash). The loader must see the same
// files as Linux at its next start.
#include <filesystem>
#include <fstream>
#include <set>

#include <gtest/gtest.h>

#include "lib/hash/hash.h"
#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

// The whole chip has 128 * 64 KiB = 8 MiB.
constexpr FakeFlash::Geometry kNor{.type = MTD_NORFLASH, .block = 64 * 1024, .page = 1, .blocks = 128};

using Names = std::set<std::string>;

std::string md5(const std::string &data) {
  u8 digest[16];
  // The last argument is one more than the size, so it isn't zero even for an empty file.
  md5_wd(reinterpret_cast<const u8 *>(data.data()), uint(data.size()), digest, uint(data.size()) + 1);
  std::string text;
  for (u8 byte : digest) {
    // The high digit goes first: the byte 0x3f becomes "3f".
    for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

// What the listing of a directory shows, without the directories in it.
Names listed_files(const std::string &listing) {
  Names names;
  std::istringstream lines{listing};
  for (std::string line; std::getline(lines, line);) {
    // The name is what follows the last space, so a name with a space in it would be cut. A line
    // without a space counts as a name as a whole.
    if (!line.starts_with("<DIR>")) names.insert(line.substr(line.rfind(' ') + 1));
  }
  return names;
}

TEST(UbifsKilledLinux, TheLoaderReadsWhatLinuxFindsAtItsNextStart) {
  const std::string folder = BUILD_DIRECTORY "/linux/killed_flash/";
  if (!std::filesystem::exists(folder)) GTEST_SKIP() << "needs tests/linux/make_killed_flash";
  for (const auto &entry : std::filesystem::directory_iterator{folder}) {
    if (entry.path().extension() != ".img") continue;
    SCOPED_TRACE(entry.path().filename());
    bool nor = entry.path().filename().string().starts_with("nor");
    // The image's name alone selects the flash: "nor..." gets the geometry above, any other name
    // the default one with 64 blocks.
    UbifsVolume volume{entry.path().string(), nor ? kNor : FakeFlash::Geometry{.blocks = 64}};
    ASSERT_TRUE(volume.mount()) << console_output;

    std::ifstream expected{std::filesystem::path{entry.path()}.replace_extension("md5")};
    std::map<std::string, Names> directories;
    for (std::string sum, path; expected >> sum >> path;) {
      // From "./a/b" this leaves "/a/b", which is split below into the directory "/a" and the name
      // "b". A file of the root, such as "./f", is filed under the directory "".
      path.erase(0, 1);
      EXPECT_EQ(md5(volume.read(path)), sum) << path << " " << console_output;
      size_t slash = path.rfind('/');
      directories[path.substr(0, slash)].insert(path.substr(slash + 1));
    }
    // Without this, a missing or empty md5 file would let the test pass, because neither loop
    // would compare anything.
    EXPECT_GE(directories.size(), 2u);
    // Whole sets are compared, so a file which the loader lists but Linux didn't find is an error,
    // too.
    for (const auto &[path, names] : directories) EXPECT_EQ(listed_files(volume.list(path)), names) << path;
  }
}

}  // namespace
}  // namespace tarn
