// FAT volumes made and checked by the tools of the host.
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "fat_card.h"
#include "fs/fat/directory.h"
#include "platform.h"

namespace tarn {
namespace {

// Makes FAT volumes with host tools, changes them through the loader's functions and compares the
// result with a map from path to contents. Each test runs once for every entry of a table of
// format options and sizes. The first reads back what the tools stored, the second applies seeded
// random writes and deletions, and the last cuts the power after each possible number of blocks.
// The expected map has to change in step with the volume, because each comparison covers all files
// and directories.
struct Kind {
  const char *options;
  lbaint_t blocks;
};
constexpr Kind kKinds[] = {
    {"-F 12 -s 1 -r 64", 2000},
    {"-F 12 -s 4 -f 1", 8000},
    {"-F 16 -s 2", 20000},
    {"-F 32 -s 1", 70000},
};

class FatKinds : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(, FatKinds, testing::ValuesIn(kKinds));

// Smaller than a FAT32 volume of other systems, so that it can be checked often.
constexpr Kind kSmallKinds[] = {{"-F 12 -s 1", 1000}, {"-F 16 -s 2", 10000}, {"-F 32 -s 1", 2000}};

// A suite of its own, so that its tests run with kSmallKinds only. The base class just supplies
// the parameter type.
class SmallFatKinds : public FatKinds {};
INSTANTIATE_TEST_SUITE_P(, SmallFatKinds, testing::ValuesIn(kSmallKinds));

TEST_P(FatKinds, FilesOfOtherSystemsComeBackByteForByte) {
  FatCard card{GetParam().options, GetParam().blocks};
  // Directories are entries with a trailing slash and no contents. 150'001 bytes are 292 full
  // sectors and 497 bytes, so the last sector is partly used.
  Files files{{"one sector", sample(512, 1)},
              {"README.TXT", "short\n"},
              {"readme.txt.old", sample(3000, 2)},
              {"boot/", ""},
              {"boot/Image-6.1.gz", sample(150'001, 3)},
              {"boot/empty", ""},
              {"boot/dtb/", ""},
              {"boot/dtb/vendor/", ""},
              {"boot/dtb/vendor/" + std::string(200, 'x') + ".dtb", sample(40'000, 4)}};
  card.put(files);
  // Holes between files make the next one lie in pieces.
  card.tool("mdel -i {} '::one sector' ::README.TXT");
  files.erase("one sector");
  files.erase("README.TXT");
  // The assignment inside the list stores the expected contents and passes the same data to the
  // card.
  card.put({{"in pieces", files["in pieces"] = sample(100'000, 5)}});
  EXPECT_EQ(describe(card.files()), describe(files));

  const std::string &pieces = files["in pieces"];
  // Doubled slashes, "..", another case and backslashes must all lead to the same file.
  EXPECT_EQ(card.read("/boot//../IN PIECES", 1, 5), pieces.substr(1, 5));
  // Starts one byte before a multiple of 4096 and ends at byte 64'095, inside a sector.
  EXPECT_EQ(card.read("\\in pieces", 4095, 60'000), pieces.substr(4095, 60'000));
  // A length of 0 means up to the end, here one byte. Reading at the very end gives nothing.
  EXPECT_EQ(card.read("in pieces", 99'999, 0), pieces.substr(99'999));
  EXPECT_EQ(card.read("in pieces", 100'000), "");
}

// Every step is checked by tools, and at the end they read what the loader has written.
TEST_P(FatKinds, ChangesLeaveASoundVolume) {
  FatCard card{GetParam().options, GetParam().blocks};
  std::mt19937 random{1};
  Files expected{{"a/", ""}, {"a/b c/", ""}};
  ASSERT_EQ(fat_mkdir("a"), 0);
  ASSERT_EQ(fat_mkdir("/a/b c/"), 0);
  const std::string directories[] = {"", "a/", "a/b c/"};
  // There are only 18 possible paths, so 30 steps also overwrite, extend and delete existing
  // files.
  for (unsigned step = 0; step < 30; ++step) {
    std::string path = directories[random() % 3] + "file with number " + std::to_string(random() % 6);
    // Must come before the next line, where operator[] adds a missing path.
    bool exists = expected.contains(path);
    std::string &contents = expected[path];
    // About half of the sizes are whole sectors, including 0, to reach the edges of clusters.
    std::string data = sample(random() % 2 ? random() % 20'000 : 512 * (random() % 20), step);
    // A new file is written from 0. An existing one is written from 0 in half of the cases,
    // otherwise from its end or from a random position up to the end.
    size_t position = exists && random() % 2 ? random() % 2 ? contents.size() : random() % (contents.size() + 1) : 0;
    SCOPED_TRACE(path + " at " + std::to_string(position) + ", " + std::to_string(data.size()) + " bytes");
    if (exists && random() % 4 == 0) {
      ASSERT_EQ(fat_unlink(path.c_str()), 0);
      expected.erase(path);
    } else {
      ASSERT_EQ(card.write(path, data, loff_t(position)), 0) << console_output;
      // A write also ends the file: 100 bytes written at 300 into a file of 1000 leave 400.
      contents = contents.substr(0, position) + data;
    }
    ASSERT_EQ(card.complaints(), "");
    ASSERT_EQ(describe(card.files()), describe(expected));
  }
  for (const auto &[path, data] : expected) {
    if (path.ends_with('/')) continue;
    EXPECT_TRUE(card.tool("mtype -i {} '::" + path + "'") == data) << path;
  }
}

// The power is cut after every single block. Whoever looks then sees the old state or the new one, and so does the
// repair tool of another system.
TEST_P(SmallFatKinds, PowerCutsLeaveTheOldOrTheNewState) {
  const std::string old = sample(5000, 1), other = sample(9000, 2), changed = sample(7000, 3);
  const std::string name = "directory/a name that needs several slots in its directory, and then some more of them";
  const std::string full = "directory/";
  Files before{{"other", other}, {"directory/", ""}, {name, old}};
  // The directory's first cluster is nearly full, so that new entries reach into the next.
  for (char c = 'a'; c < 'e'; ++c) before[full + c + "tiny"] = "";

  auto with = [&](const std::string &path, const std::string &data) {
    Files files = before;
    files[path] = data;
    return files;
  };
  Files without = before;
  without.erase(name);
  const std::string fresh = "directory/another long name, for which the directory has to grow a little";
  // A change returns 0 if it was completed, and "after" is the only state allowed besides
  // "before". "cut short" writes 10 bytes at 600, so the file of 5000 bytes ends at 610.
  struct {
    const char *what;
    std::function<int(FatCard &)> run;
    Files after;
  } changes[] = {
      {"new file", [&](FatCard &card) { return card.write(fresh, changed); }, with(fresh, changed)},
      {"overwritten", [&](FatCard &card) { return card.write(name, changed); }, with(name, changed)},
      {"cut short", [&](FatCard &card) { return card.write(name, changed.substr(0, 10), 600); },
       with(name, old.substr(0, 600) + changed.substr(0, 10))},
      {"appended", [&](FatCard &card) { return card.write(name, changed, -1); }, with(name, old + changed)},
      {"deleted", [&](FatCard &) { return fat_unlink(name.c_str()); }, without},
      {"new directory", [&](FatCard &) { return fat_mkdir(fresh.c_str()); }, with(fresh + "/", "")},
  };
  FatCard card{GetParam().options, GetParam().blocks};
  // The map is sorted, so "directory/" is made before the files in it.
  for (const auto &[path, data] : before)
    ASSERT_EQ(path.ends_with('/') ? fat_mkdir(path.c_str()) : card.write(path, data), 0);
  ASSERT_EQ(describe(card.files()), describe(before));
  const std::vector<u8> saved = card.disk.data;
  for (const auto &change : changes) {
    SCOPED_TRACE(change.what);
    bool done = false;
    // Each round starts from the saved volume and allows one more block, until the change
    // succeeds.
    for (lbaint_t blocks = 0; !done; ++blocks) {
      SCOPED_TRACE("cut after block " + std::to_string(blocks));
      card.restore(saved);
      card.disk.power_lasts = blocks;
      done = change.run(card) == 0;
      // Lifts the limit, so that it affects the change alone.
      card.disk.power_lasts = ~0ul;
      Files seen = card.files();
      ASSERT_TRUE(seen == before || seen == change.after);
      if (done) break;
      card.tool("fsck.vfat -a {}");
      ASSERT_EQ(card.complaints(), "");
      Files repaired = card.files();
      std::erase_if(repaired,
                    [](const auto &file) { return file.first.ends_with(".REC"); });  // clusters that were lost
      // The repair may collect lost clusters, but must not alter what was visible before it.
      ASSERT_EQ(describe(repaired), describe(seen));
    }
    EXPECT_EQ(card.complaints(), "");
    // The check in the loop would also accept the old state, which is wrong after a reported
    // success.
    EXPECT_EQ(describe(card.files()), describe(change.after));
  }
}

}  // namespace
}  // namespace tarn
