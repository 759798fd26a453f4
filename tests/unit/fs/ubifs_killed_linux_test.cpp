// Flash on which Linux was writing when its power went (tests/linux/make_killed_flash). The loader must see the same files
// as Linux at its next start.
#include <filesystem>
#include <fstream>
#include <set>

#include <gtest/gtest.h>

#include "linux_case.h"
#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

using Names = std::set<std::string>;

// What the listing of a directory shows, without the directories in it.
Names listed_files(const std::string &listing) {
  Names names;
  std::istringstream lines{listing};
  for (std::string line; std::getline(lines, line);) {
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
    UbifsVolume volume{entry.path().string(), {.blocks = 64}};
    ASSERT_TRUE(volume.mount()) << console_output;
    EXPECT_EQ(console_output, "");

    std::ifstream expected{std::filesystem::path{entry.path()}.replace_extension("md5")};
    std::map<std::string, Names> directories;
    for (std::string sum, path; expected >> sum >> path;) {
      path.erase(0, 1);
      std::string line = md5_listing({{path, volume.read(path)}});
      EXPECT_EQ(line.substr(0, 32), sum) << path << " " << console_output;
      size_t slash = path.rfind('/');
      directories[path.substr(0, slash)].insert(path.substr(slash + 1));
    }
    EXPECT_GE(directories.size(), 2u);
    for (const auto &[path, names] : directories) EXPECT_EQ(listed_files(volume.list(path)), names) << path;
  }
}

}  // namespace
}  // namespace tarn
