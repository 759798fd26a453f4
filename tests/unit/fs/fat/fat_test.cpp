// Tests FAT volumes that are created and checked by host tools.
#include <algorithm>
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "fat_card.h"
#include "fs/fat/directory.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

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

// Sets the successor of a cluster in all allocation tables of a FAT32 volume.
void set_next(FatCard &card, u32 cluster, u32 next) {
  const auto &boot = *reinterpret_cast<boot_sector *>(card.volume());
  for (u32 copy = 0; copy < boot.fats; ++copy)
    memcpy(card.volume() + (boot.reserved + copy * boot.fat32_length) * 512 + cluster * 4, &next, 4);
  blkcache_invalidate(-1, 0);
}

class FatKinds : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(, FatKinds, testing::ValuesIn(kKinds));

// The FAT32 volume is smaller than other systems create them, so that it can be checked often.
constexpr Kind kSmallKinds[] = {{"-F 12 -s 1", 1000}, {"-F 16 -s 1", 5000}, {"-F 32 -s 1", 2000}};

class SmallFatKinds : public FatKinds {};
INSTANTIATE_TEST_SUITE_P(, SmallFatKinds, testing::ValuesIn(kSmallKinds));

TEST_P(FatKinds, FilesOfOtherSystemsComeBackByteForByte) {
  FatCard card{GetParam().options + std::string{" -i 1a2b3c4d"}, GetParam().blocks};
  char uuid[10];
  EXPECT_EQ(card.loader().uuid(uuid), 0);
  EXPECT_STREQ(uuid, "1A2B-3C4D");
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
  // Gaps between files cause the next one to be fragmented.
  card.tool("mdel -i {} '::one sector' ::README.TXT");
  files.erase("one sector");
  files.erase("README.TXT");
  card.put({{"in pieces", files["in pieces"] = sample(100'000, 5)}});
  EXPECT_EQ(describe(card.files()), describe(files));

  const std::string &pieces = files["in pieces"];
  EXPECT_EQ(card.read("/boot//../IN PIECES", 1, 5), pieces.substr(1, 5));
  EXPECT_EQ(card.read("\\in pieces", 4095, 60'000), pieces.substr(4095, 60'000));
  EXPECT_EQ(card.read("in pieces", 99'999, 0), pieces.substr(99'999));
  EXPECT_EQ(card.read("in pieces", 100'000), "");
}

// Host tools check the volume after every step, and finally read the files that the loader has written.
TEST_P(FatKinds, ChangesLeaveASoundVolume) {
  FatCard card{GetParam().options, GetParam().blocks};
  std::mt19937 random{1};
  Files expected{{"a/", ""}, {"a/b c/", ""}};
  ASSERT_EQ(card.loader().make_directory("a"), 0);
  ASSERT_EQ(card.loader().make_directory("/a/b c/"), 0);
  const std::string directories[] = {"", "a/", "a/b c/"};
  for (unsigned step = 0; step < 30; ++step) {
    std::string path = directories[random() % 3] + "file with number " + std::to_string(random() % 6);
    bool exists = expected.contains(path);
    std::string &contents = expected[path];
    std::string data = sample(random() % 2 ? random() % 20'000 : 512 * (random() % 20), step);
    size_t position = exists && random() % 2 ? random() % 2 ? contents.size() : random() % (contents.size() + 1) : 0;
    SCOPED_TRACE(path + " at " + std::to_string(position) + ", " + std::to_string(data.size()) + " bytes");
    if (exists && random() % 4 == 0) {
      ASSERT_EQ(card.loader().remove(path.c_str()), 0);
      expected.erase(path);
    } else if (position + data.size() < contents.size() && random() % 2) {
      ASSERT_EQ(card.loader().patch(path.c_str(), bytes_at(data.data(), data.size()), position), 0);
      contents.replace(position, data.size(), data);
    } else {
      ASSERT_EQ(card.write(path, data, loff_t(position)), 0) << console_output;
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

// Cuts the power after every single block of a change. The volume must then have the old or the new state, and keep it
// when a host tool repairs the volume.
TEST_P(SmallFatKinds, PowerCutsLeaveTheOldOrTheNewState) {
  const std::string old = sample(5000, 1), other = sample(9000, 2), changed = sample(7000, 3);
  // Only the last record of this name is in the directory's second cluster.
  const std::string name = "directory/the name that needs several slots in its directory, and then some more of them";
  Files before{{"other", other}, {"directory/", ""}, {name, old}};
  for (char c = 'a'; c < 'e'; ++c) before[std::string{"directory/"} + c + "tiny"] = "";

  auto with = [&](const std::string &path, const std::string &data) {
    Files files = before;
    files[path] = data;
    return files;
  };
  Files without = before;
  without.erase(name);
  const std::string fresh = "directory/" + std::string(250, 'n');  // the directory has to grow for it
  struct {
    const char *what;
    std::function<int(FatCard &)> run;
    Files after;
  } changes[] = {
      {"new file", [&](FatCard &card) { return card.write(fresh, changed); }, with(fresh, changed)},
      {"overwritten", [&](FatCard &card) { return card.write(name, changed); }, with(name, changed)},
      {"appended", [&](FatCard &card) { return card.write(name, changed, -1); }, with(name, old + changed)},
      {"deleted", [&](FatCard &card) { return card.loader().remove(name.c_str()); }, without},
      {"new directory", [&](FatCard &card) { return card.loader().make_directory(fresh.c_str()); },
       with(fresh + "/", "")},
  };
  FatCard card{GetParam().options, GetParam().blocks};
  for (const auto &[path, data] : before)
    ASSERT_EQ(path.ends_with('/') ? card.loader().make_directory(path.c_str()) : card.write(path, data), 0);
  ASSERT_EQ(describe(card.files()), describe(before));
  const std::vector<u8> saved = card.disk.data;
  for (const auto &change : changes) {
    SCOPED_TRACE(change.what);
    bool done = false;
    for (lbaint_t blocks = 0; !done; ++blocks) {
      SCOPED_TRACE("cut after block " + std::to_string(blocks));
      card.restore(saved);
      card.disk.power_lasts = blocks;
      done = change.run(card) == 0;
      card.disk.power_lasts = ~0ul;
      Files seen = card.files();
      ASSERT_TRUE(seen == before || seen == change.after);
      if (done) break;
      card.tool("fsck.vfat -a {}");
      ASSERT_EQ(card.complaints(), "");
      Files repaired = card.files();
      std::erase_if(repaired,
                    [](const auto &file) { return file.first.ends_with(".REC"); });  // recovered lost clusters
      ASSERT_EQ(describe(repaired), describe(seen));
    }
    EXPECT_EQ(card.complaints(), "");
    EXPECT_EQ(describe(card.files()), describe(change.after));
  }
}

// If a file is changed in place, a power cut can leave both old and new bytes in it. Its size must be the old or the
// new one.
TEST_P(SmallFatKinds, PowerCutsWhileAFileChangesInPlace) {
  const std::string old = sample(5000, 1), changed = sample(7000, 2), other = sample(3000, 3);
  const struct {
    const char *what;
    size_t position, size;
    bool ends_there;
  } changes[] = {
      {"some bytes", 700, 10, false},
      {"several clusters", 100, 4000, false},
      {"the end is cut off", 600, 1500, true},
      {"it grows", 600, 6000, true},
  };
  FatCard card{GetParam().options, GetParam().blocks};
  ASSERT_EQ(card.write("file", old), 0);
  ASSERT_EQ(card.write("other", other), 0);
  const std::vector<u8> saved = card.disk.data;
  for (const auto &change : changes) {
    SCOPED_TRACE(change.what);
    const std::string data = changed.substr(0, change.size), kept = old.substr(0, change.position) + data;
    const std::string expected = change.ends_there ? kept : kept + old.substr(kept.size());
    bool done = false;
    for (lbaint_t blocks = 0; !done; ++blocks) {
      SCOPED_TRACE("cut after block " + std::to_string(blocks));
      card.restore(saved);
      card.disk.power_lasts = blocks;
      done = !(change.ends_there ? card.write("file", data, loff_t(change.position))
                                 : card.loader().patch("file", bytes_at(data.data(), data.size()), change.position));
      card.disk.power_lasts = ~0ul;
      if (!done) card.tool("fsck.vfat -a {}");
      ASSERT_EQ(card.complaints(), "");
      const std::string seen = card.read("file");
      ASSERT_TRUE(seen.size() == old.size() || seen.size() == expected.size()) << seen.size();
      for (size_t i = 0; i < seen.size(); i++)
        ASSERT_TRUE((i < old.size() && seen[i] == old[i]) || (i < expected.size() && seen[i] == expected[i])) << i;
      ASSERT_TRUE(card.read("other") == other);
    }
    EXPECT_TRUE(card.read("file") == expected);
  }
  EXPECT_EQ(card.loader().patch("file", bytes_at(old.data(), 2), card.read("file").size() - 1), -EINVAL);
}

// Tests the short names, which host tools show, and the limits of long names.
TEST(FatNames, LongNamesGetUniqueShortNames) {
  FatCard card{"-F 12 -s 1", 1000};
  ASSERT_EQ(card.loader().make_directory("d"), 0);
  const struct {
    const char *name, *alias;
  } cases[] = {
      {"README.TXT", "README   TXT"},
      {"A~999999.TXT", "A~999999 TXT"},
      {"Another Name.txt", "ANOTHE~1 TXT"},
      {"another name 2.txt", "ANOTHE~2 TXT"},
      {"a+b;c=[d],e.x.c", "A_B_C_~1 C"},
      {".hidden", "HIDDEN~1"},
      {"Makefile", "MAKEFI~1"},
      {"lower.txt", "LOWER    TXT"},
  };
  for (const auto &[name, alias] : cases) ASSERT_EQ(card.write(std::string{"d/"} + name, name), 0) << name;
  std::string listing = card.tool("mdir -i {} ::/d");
  for (const auto &[name, alias] : cases) {
    EXPECT_TRUE(listing.find(alias) != listing.npos) << alias << listing;
    EXPECT_EQ(card.read(std::string{"D/"} + name), name);
  }
  for (int i = 3; i < 30; ++i) ASSERT_EQ(card.write("d/another name " + std::to_string(i) + ".txt", ""), 0);
  EXPECT_EQ(card.read("d/ANOTHE~1.TXT"), "Another Name.txt");
  EXPECT_EQ(card.complaints(), "");

  EXPECT_EQ(card.write("d/" + std::string(255, 'n'), "longest"), 0);
  EXPECT_EQ(card.read("d/" + std::string(255, 'N')), "longest");
  const std::vector<u8> before = card.disk.data;
  for (std::string name : {std::string(256, 'n'), std::string{"a:b"}, std::string{"tab\t"}, std::string{"what?"}}) {
    console_output.clear();
    EXPECT_EQ(card.write("d/" + name, "x"), -EINVAL);
    EXPECT_EQ(console_output, "FAT: illegal filename (" + name + ")\n");
  }
  EXPECT_EQ(card.write("d/  ..  ", "x"), -EINVAL);
  EXPECT_EQ(card.loader().remove("d/.."), -EINVAL);
  EXPECT_EQ(card.loader().remove("/"), -EINVAL);
  EXPECT_EQ(card.write("d", "x"), -EISDIR);
  EXPECT_EQ(card.write("nowhere/x", "x"), -ENOENT);
  EXPECT_EQ(card.write("d/README.TXT/x", "x"), -ENOTDIR);
  EXPECT_EQ(card.write("d/new", "x", 1), -EINVAL);
  EXPECT_EQ(card.write("d/README.TXT", "x", 11), -EINVAL);
  EXPECT_EQ(card.loader().make_directory("D/Readme.txt"), -EEXIST);
  EXPECT_EQ(card.loader().remove("d"), -EINVAL);
  EXPECT_TRUE(card.disk.data == before);
}

// Slots of long names that old tools have left behind must not hide the file after them. Characters that the loader
// can't represent may match others when a file is read, but not when it is overwritten or deleted.
TEST(FatNames, StraySlotsAndForeignCharacters) {
  FatCard card{"-F 12 -s 1 -r 64", 1000};
  card.put({{"a long name", "old"}, {"\u0162hree.txt", "foreign"}});
  u8 *root = card.volume();
  while (memcmp(root, "ALONGN~1", 8)) root += 32;
  root[0] = 'B';  // renamed by a tool that doesn't support long names
  EXPECT_EQ(card.read("BLONGN~1"), "old");
  EXPECT_EQ(card.read("a long name"), "error " + std::to_string(-ENOENT));
  EXPECT_EQ(card.write("blongn~1", "new"), 0);
  EXPECT_EQ(card.files().size(), 2u);
  EXPECT_EQ(card.read("bhree.txt"), "foreign");
  EXPECT_EQ(card.write("bhree.txt", "mine"), 0);
  EXPECT_EQ(card.read("bhree.txt"), "mine");
  EXPECT_EQ(card.loader().remove("bhree.txt"), 0);
  EXPECT_EQ(card.loader().remove("bhree.txt"), -ENOENT);
  EXPECT_EQ(card.read("bhree.txt"), "foreign");

  // The listed name identifies the file uniquely.
  Files files = card.files();
  auto foreign = std::ranges::find(files, "foreign", &Files::value_type::second);
  ASSERT_TRUE(foreign != files.end());
  EXPECT_EQ(card.loader().remove(foreign->first.c_str()), 0) << foreign->first;
}

// Slots in the wrong order are ignored, however many there are.
TEST(FatNames, SlotsOutOfOrderAreDropped) {
  FatCard card{"-F 12 -s 1 -r 64", 1000};
  card.put({{"a name that fills two slots", "old"}});
  u8 *entry = card.volume();
  while (memcmp(entry, "ANAMET~1", 8)) entry += 32;
  for (int i = 0; i < 40; i++, entry += 32) {
    memcpy(entry + 32, entry, 32);
    memcpy(entry, entry - 32, 32);  // the first part of the name, once more
  }
  blkcache_invalidate(-1, 0);
  EXPECT_EQ(describe(card.files()), describe({{"ANAMET~1", "old"}}));
  EXPECT_EQ(card.loader().remove("ANAMET~1"), 0);
  EXPECT_EQ(card.files().size(), 0u);
}

TEST(FatNames, TrimmedNamesAreFound) {
  FatCard card{"-F 12 -s 1 -r 64", 1000};
  ASSERT_EQ(card.write(" name. . ", "trimmed"), 0);
  EXPECT_EQ(card.read(" name. . "), "trimmed");
}

// The volume was made for a disk with larger blocks, so its block numbers are wrong on this disk.
TEST(FatSpace, NothingIsWrittenWithForeignSectorSizes) {
  FatCard card{"-S 4096 -s 1", 16000};
  const std::vector<u8> before = card.disk.data;
  EXPECT_NE(card.write("new", "x"), 0);
  EXPECT_TRUE(card.disk.data == before);
}

// The volume has no space for two copies of the kernel.
TEST(FatSpace, AFileIsReplacedWithoutSpaceForTwoCopies) {
  FatCard card{"-F 16 -s 1 -r 32", 6000};
  const std::string old = sample(2'000'000, 1), successor = sample(2'500'000, 2);
  ASSERT_EQ(card.write("kernel", old), 0);
  // replace() fails, because it must never lose the old file.
  EXPECT_NE(card.loader().replace("kernel", bytes_at(successor.data(), successor.size())), 0);
  EXPECT_TRUE(card.read("kernel") == old);
  EXPECT_EQ(card.write("kernel", successor), 0);
  EXPECT_TRUE(card.read("kernel") == successor);
  EXPECT_EQ(card.complaints(), "");
  const std::vector<u8> before = card.disk.data;
  EXPECT_EQ(card.write("kernel", sample(3'100'000, 3)), -EIO);  // too large even without the old file
  EXPECT_TRUE(card.disk.data == before);
}

TEST(FatSpace, FailedWritesToAFullVolumeChangeNothing) {
  FatCard card{"-F 16 -s 1 -r 32", 6000};
  std::string old = sample(2'000'000, 1);
  ASSERT_EQ(card.write("old", old), 0);
  console_output.clear();
  const std::vector<u8> before = card.disk.data;
  EXPECT_EQ(card.write("new", sample(1'500'000, 2)), -EIO);
  EXPECT_EQ(card.write("old", sample(1'500'000, 2), -1), -EIO);
  EXPECT_EQ(console_output.substr(0, 54), "Error: no space left: 1500000\nError: writing contents\n");
  EXPECT_TRUE(card.disk.data == before);
  // The root directory can be filled completely.
  size_t room = 0;
  while (card.write("filler" + std::to_string(room), sample(1024, 3)) == 0) ++room;
  EXPECT_EQ(room, 15u);  // each name needs two records
  ASSERT_EQ(card.loader().make_directory("d"), -ENOSPC);
  EXPECT_EQ(card.complaints(), "");
  EXPECT_TRUE(card.read("old") == old);
  // Free clusters before a file can be used for it, too.
  ASSERT_EQ(card.loader().remove("old"), 0);
  EXPECT_EQ(card.write("filler0", sample(1'500'000, 4), -1), 0);
}

// The partition is larger than the volume, and the allocation table has entries for clusters behind the volume's end.
TEST(FatSpace, AVolumeEndsWhereItsBootSectorSays) {
  FatCard card{"-F 32 -s 1", 9000};
  card.tool("mkfs.vfat -F 32 -s 1 {} 4000");
  for (size_t size = 2'000'000, files = 0; size >= 512; size /= 2)
    while (!card.write(std::to_string(files), std::string(size, 'x'))) files++;
  EXPECT_EQ(card.complaints(), "");
}

// The allocation table is changed in pieces, and a large file has entries in several of them.
TEST(FatSpace, LargeFilesSpanSeveralPartsOfTheTable) {
  FatCard card{"-F 32 -s 1", 20'000};
  const std::string old = sample(5'000'000, 1), changed = sample(4'000'000, 2);
  for (const std::string &contents : {old, changed}) {
    ASSERT_EQ(card.write("file", contents), 0);
    EXPECT_TRUE(card.read("file") == contents);
    EXPECT_EQ(card.complaints(), "");
  }
}

TEST(FatSpace, NothingIsAppendedToAFileWithoutItsClusters) {
  FatCard card{"-F 12 -s 1", 1000};
  ASSERT_EQ(card.write("SHORT.TXT", sample(600, 1)), 0);
  u8 *entry = card.volume();
  while (memcmp(entry, "SHORT   TXT", 11)) entry += 32;
  entry[29] = 0x20;  // the size is now more than 8 KiB
  card.restore(std::vector<u8>{card.disk.data});
  const std::vector<u8> before = card.disk.data;
  EXPECT_EQ(card.write("short.txt", sample(3000, 2), -1), -EIO);
  EXPECT_TRUE(card.disk.data == before);
  EXPECT_EQ(card.read("short.txt"), "error " + std::to_string(-EBADMSG));
}

// Some tools end the chain of a file's clusters with 0. Such files can be read. If a chain ends with 0 or is damaged,
// its real end is unknown: the file can't grow, but it can be replaced and deleted.
TEST(FatSpace, DamagedClusterChainsAffectNoOtherFile) {
  FatCard card{"-F 32 -s 1", 2000};
  const std::string contents = sample(1300, 1);
  for (const char *name : {"file", "neighbour"}) ASSERT_EQ(card.write(name, contents), 0);
  const std::vector<u8> sound = card.disk.data;
  const struct {
    u32 cluster, next;
  } damages[] = {{2, 0}, {5, 0}, {4, 0}, {4, 3}, {3, 1999}};  // 2 is the root directory, 3 to 5 are the file
  for (auto [cluster, next] : damages) {
    SCOPED_TRACE(std::to_string(cluster) + " to " + std::to_string(next));
    card.restore(sound);
    set_next(card, cluster, next);
    const std::vector<u8> before = card.disk.data;
    if (!next && cluster != 4) EXPECT_TRUE(card.read("file") == contents);
    EXPECT_EQ(card.files().size(), 2u);
    EXPECT_EQ(card.write("file", "more", -1), -EIO);
    if (cluster == 2) {
      for (const char *name : {"file", "new"}) EXPECT_NE(card.write(name, "other"), 0);
      EXPECT_NE(card.loader().remove("file"), 0);
    }
    EXPECT_TRUE(card.disk.data == before);
    if (cluster == 2) continue;
    EXPECT_EQ(card.write("file", "other"), 0);
    EXPECT_EQ(card.read("file"), "other");
    card.restore(before);
    EXPECT_EQ(card.loader().remove("file"), 0);
    EXPECT_EQ(card.files().size(), 1u);
    EXPECT_TRUE(card.read("neighbour") == contents);
  }
}

// A directory's chain of clusters may be a loop, or end with 0. Searches must end, and files in the directory must not
// be lost.
TEST(FatSpace, SearchesInDamagedDirectoriesEnd) {
  FatCard card{"-F 32 -s 1", 2000};
  ASSERT_EQ(card.loader().make_directory("DIR"), 0);  // cluster 3
  ASSERT_EQ(card.write("DIR/FILE.TXT", "x"), 0);
  for (int i = 10; i < 25; i++) ASSERT_EQ(card.write("FULL" + std::to_string(i) + ".TXT", ""), 0);
  set_next(card, 3, 0);
  EXPECT_NE(card.loader().remove("DIR"), 0);
  EXPECT_EQ(card.read("DIR/FILE.TXT"), "x");
  set_next(card, 2, 2);
  EXPECT_EQ(card.read("missing"), "error " + std::to_string(-ENOENT));
}

// A directory can't have more records than this, however much space the card has.
TEST(FatSpace, AFullDirectoryDoesNotGrow) {
  FatCard card{"-F 32 -s 1", 5000};
  std::string records;
  while (records.size() < 65536 * 32) records += "OLD     TXT" + std::string(21, 0);
  ASSERT_EQ(card.write("FULL.DIR", records), 0);
  u8 *entry = card.volume();
  while (memcmp(entry, "FULL    DIR", 11)) entry += 32;
  entry[11] = ATTR_DIR;
  card.restore(std::vector<u8>{card.disk.data});
  const std::vector<u8> before = card.disk.data;
  EXPECT_EQ(card.write("FULL.DIR/NEW", ""), -ENOSPC);
  EXPECT_TRUE(card.disk.data == before);
}

// When a transfer fails, a growing directory must not show old contents of its new cluster, nor lose entries that
// couldn't be read.
TEST(FatSpace, FailedTransfersLoseNoDirectoryEntries) {
  FatCard card{"-F 32 -s 1", 2000};
  std::string ghosts;
  while (ghosts.size() < 300'000) ghosts += "GHOST   TXT " + std::string(20, 0);
  ASSERT_EQ(card.write("old", ghosts), 0);
  ASSERT_EQ(card.loader().remove("old"), 0);
  for (int i = 10; i < 42; i++) ASSERT_EQ(card.write("FULL" + std::to_string(i) + ".TXT", "x"), 0);
  const std::vector<u8> saved = card.disk.data;
  const Files before = card.files();
  Files with_file = before, with_directory = before, without = before;
  with_file["NEW"] = "new";
  with_directory["NEW/"];
  without.erase("FULL20.TXT");
  const struct {
    std::function<int()> run;
    const Files &after;
  } changes[] = {{[&] { return card.write("NEW", "new"); }, with_file},
                 {[&] { return card.loader().make_directory("NEW"); }, with_directory},
                 {[&] { return card.loader().remove("FULL20.TXT"); }, without}};
  for (const auto &change : changes) {
    for (auto limit : {&FakeDisk::reads_until_error, &FakeDisk::writes_until_error}) {
      bool hit = true;
      for (ulong good = 0; hit; good++) {
        card.restore(saved);
        card.disk.*limit = good;
        card.disk.errors = 1;
        const bool done = !change.run();
        hit = !card.disk.errors;
        card.disk.*limit = ~0ul;
        card.disk.errors = 0;
        const Files found = card.files();
        ASSERT_TRUE(found == change.after || (found == before && !done)) << good << "\n" << describe(found);
      }
    }
  }
}

// Changes random bytes of the structures. All operations must then end, without memory accesses out of bounds, and
// reading must not write.
TEST_P(SmallFatKinds, DamagedVolumesAreSurvived) {
  FatCard card{GetParam().options, GetParam().blocks};
  for (const char *directory : {"a", "a/b"}) ASSERT_EQ(card.loader().make_directory(directory), 0);
  for (int i = 0; i < 12; ++i) ASSERT_EQ(card.write("a/b/some longer name " + std::to_string(i), sample(700, i)), 0);
  const std::vector<u8> sound = card.disk.data;
  std::vector<size_t> used;  // offsets that are worth changing
  for (size_t i = 0; i < sound.size(); ++i) {
    if (sound[i] && sound[i] != 0xa5 && (i < 9 * 512 || (i * 2654435761u >> 16) % 64 == 0)) used.push_back(i);
  }
  std::mt19937 random{7};
  for (int round = 0; round < 400; ++round) {
    card.disk.data = sound;
    for (unsigned changes = 1 + random() % 4; changes; --changes) {
      u8 values[] = {0, 1, 2, 0xff, 0x80, u8(random())};
      card.disk.data[used[random() % used.size()]] = values[random() % 6];
    }
    card.restore(card.disk.data);
    if (fat_probe(&card.disk.device, {.start = FatCard::kStart, .size = GetParam().blocks, .blksz = 512})) continue;
    card.disk.blocks_written = 0;
    card.read("a/b/some longer name 5", 0, 2000);
    for (const char *directory : {"/", "a/b"}) {
      auto stream = card.loader().open_directory(directory);
      if (!stream) continue;
      while (const fs_dirent *entry = (*stream)->next().value_or(nullptr)) card.read(entry->name, 0, 600);
    }
    ASSERT_EQ(card.disk.blocks_written, 0u);
    const std::string data(3000, 'd');
    card.write("a/b/new one", data);
    card.write("a/b/some longer name 3", data);
    card.write("a/b/some longer name 4", data, -1);
    (void)card.loader().remove("a/b/some longer name 7");
    (void)card.loader().make_directory("a/c");
    console_output.clear();
    ASSERT_TRUE(card.neighbours_untouched()) << round;
  }
}

}  // namespace
}  // namespace tarn
