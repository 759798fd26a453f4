// Tests volumes that Linux was writing to when its power failed, made by tests/linux/make_killed. The loader reads and
// writes them before any other system can repair them.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "ext4_card.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "linux_case.h"
#include "platform.h"

namespace tarn {
namespace {

// Linux runs this after the loader has written to the volume.
const char *kLinuxScript = R"(
mount -o loop $1 /mnt || exit
cd /mnt
md5sum $(find kept new* -type f | sort)
cp -r kept work/copy && rm -r work/copy
cd /
umount /mnt
e2fsck -fn $1 >/tmp/complaints 2>&1 || cat /tmp/complaints
)";

// Reading must include changes that are still only in the journal.
TEST(Ext4KilledLinux, TheLoaderReadsWhatWasStoredLast) {
  // The loader reads everything first, while the changes are only in the journal. Then e2fsck
  // replays the journal, and the loader must read the same again.
  const std::string folder = build_folder + "/linux/killed/";
  if (!std::filesystem::exists(folder + "kept")) GTEST_SKIP() << "needs tests/linux/make_killed";
  for (const char *name : {"ext3", "ext4", "ext4_async_commit", "ext4_checksums"}) {
    SCOPED_TRACE(name);
    Ext4Card card{folder + name + ".img"};
    // Files that don't exist are stored as "(none)", so the comparison also covers which of the
    // 280 possible files exist.
    auto contents = [&] {
      Files files{{"link", card.read("/work/link")}};
      for (int i = 0; i < 7; i++) {
        std::string directory = "/work/" + std::to_string(i);
        files[directory] = card.list(directory);
        for (int j = 0; j < 40; j++) {
          std::string path = directory + "/file" + std::to_string(j);
          files[path] = card.read(path);
        }
      }
      return files;
    };
    const Files before = contents();
    const std::vector<u8> untouched = card.disk.data;
    // journal_only replays the journal without any further repairs, which could change contents as
    // well.
    card.tool("e2fsck -E journal_only -p {}");
    EXPECT_FALSE(card.disk.data == untouched) << "there was nothing to replay";
    for (const auto &[path, data] : contents()) EXPECT_TRUE(before.at(path) == data) << path;
  }
}

TEST(Ext4KilledLinux, VolumesStayUsableForLoaderAndLinux) {
  const std::string folder = build_folder + "/linux/killed/";
  if (!std::filesystem::exists(folder + "kept")) GTEST_SKIP() << "needs tests/linux/make_killed";
  Files kept;
  for (const auto &file : std::filesystem::directory_iterator{folder + "kept"}) {
    std::ifstream in{file.path(), std::ios::binary};
    // The paths have no leading slash, because the same map later yields the listing that md5sum
    // must print in the mounted directory.
    kept["kept/" + file.path().filename().string()] = {std::istreambuf_iterator<char>{in}, {}};
  }
  for (const auto &file : std::filesystem::directory_iterator{folder}) {
    if (file.path().extension() != ".img") continue;
    SCOPED_TRACE(file.path().filename());
    Ext4Card card{file.path().string()};
    for (const auto &[path, data] : kept) {
      if (!data.empty()) EXPECT_TRUE(card.read("/" + path) == data) << path;
    }
    // The loader doesn't write to volumes with metadata checksums. It must refuse before it
    // replays the journal, so not a byte may differ, and there is nothing for Linux to judge.
    if (file.path().stem() == "ext4_checksums") {
      const std::vector<u8> before = card.disk.data;
      EXPECT_EQ(card.write("/new", "new"), -EROFS);
      EXPECT_TRUE(card.disk.data == before);
      continue;
    }
    Files after = kept;
    for (const char *path : {"new", "kept/5", "new_2"}) {
      // The seed is the first letter, so "new" and "new_2" get the same contents, and "kept/5"
      // others.
      after[path] = sample(200'000, unsigned(path[0]));
      console_output.clear();
      ASSERT_EQ(card.write(std::string{"/"} + path, after[path]), 0) << console_output;
      // The first write has to replay the journal that Linux left. It must leave it empty, so that
      // the later writes find nothing to recover.
      bool first = path == std::string{"new"};
      EXPECT_EQ(console_output.find("Journal Recovery Completed\n") != std::string::npos, first) << console_output;
    }
    // Files that Linux was writing when its power failed.
    for (int i = 0; i < 7; i++) {
      std::string directory = "/work/" + std::to_string(i);
      // Every seventh file is tried, from file0 to file35. Which of them exist depends on the
      // moment of the power cut.
      for (int j = 0; j < 40; j += 7) {
        std::string path = directory + "/file" + std::to_string(j);
        if (card.read(path) != "(none)") EXPECT_EQ(card.write(path, "replaced"), 0) << console_output;
      }
    }
    // Replacing the half-written files must not have damaged any others, so all are compared only
    // now.
    for (const auto &[path, data] : after) {
      if (!data.empty()) EXPECT_TRUE(card.read("/" + path) == data) << path;
    }
    // The script lists only kept and new*, so the expected output doesn't depend on the files in
    // work. Complaints of e2fsck would add lines and so fail the case.
    LinuxCase{"ext4_killed_" + file.path().stem().string(), kLinuxScript, {md5_listing(after)}}.add("disk",
                                                                                                    card.volume());
  }
}

}  // namespace
}  // namespace tarn
