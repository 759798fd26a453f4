// Tests flash memories that Linux was writing to when its power failed, made by tests/linux/make_killed_flash. The
// loader must see the same files as Linux after its next start.
#include <filesystem>
#include <fstream>
#include <set>

#include <gtest/gtest.h>

#include "common/hash/hash.h"
#include "drivers/mtd/ubi/ubi.h"
#include "drivers/mtd/ubi/ubi_device.h"
#include "fs/ubifs/mount.h"
#include "fs/ubifs/node_io.h"
#include "fs/ubifs/scan.h"
#include "host_tools.h"
#include "platform.h"
#include "ubifs_volume.h"

namespace tarn {
namespace {

// Returns the paths of the images, without their extensions.
std::vector<std::string> images() {
  std::vector<std::string> names;
  for (const char *flash : {"nand", "nor"}) {
    for (int i = 1; i <= 6; i++) {
      std::string name = build_folder + "/linux/killed_flash/" + std::string{flash} + std::to_string(i);
      if (std::filesystem::exists(name + ".img")) names.push_back(name);
    }
  }
  return names;
}

FakeFlash::Geometry geometry_of(const std::string &image) {
  if (image.find("/nand") != image.npos) return {.blocks = 64};
  return {.type = MTD_NORFLASH, .block = 64 * 1024, .page = 1, .blocks = 128};
}

using Names = std::set<std::string>;

std::string md5(const std::string &data) {
  u8 digest[16];
  md5_wd(reinterpret_cast<const u8 *>(data.data()), uint(data.size()), digest, uint(data.size()) + 1);
  std::string text;
  for (u8 byte : digest) {
    for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

// Returns the names in a directory listing, without those of subdirectories.
Names listed_files(const std::string &listing) {
  Names names;
  std::istringstream lines{listing};
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("<DIR>")) names.insert(line.substr(line.rfind(' ') + 1));
  }
  return names;
}

// Reads the files that Linux found.
Files read_all(UbifsVolume *volume, const std::string &name) {
  Files files;
  std::ifstream listing{name + ".md5"};
  for (std::string sum, path; listing >> sum >> path;) files[path.substr(1)] = volume->read(path.substr(1));
  return files;
}

TEST(UbifsKilledLinux, TheLoaderReadsWhatLinuxFindsAtItsNextStart) {
  if (images().empty()) GTEST_SKIP() << "needs tests/linux/make_killed_flash";
  for (const std::string &name : images()) {
    SCOPED_TRACE(name);
    UbifsVolume volume{name + ".img", geometry_of(name)};
    ASSERT_TRUE(volume.mount()) << console_output;

    std::ifstream expected{name + ".md5"};
    std::map<std::string, Names> directories;
    for (std::string sum, path; expected >> sum >> path;) {
      path.erase(0, 1);
      EXPECT_EQ(md5(volume.read(path)), sum) << path << " " << console_output;
      size_t slash = path.rfind('/');
      directories[path.substr(0, slash)].insert(path.substr(slash + 1));
    }
    EXPECT_GE(directories.size(), 2u);
    for (const auto &[path, names] : directories) EXPECT_EQ(listed_files(volume.list(path)), names) << path;
  }
}

// Returns where the log's next reference node would be written, or null if there is no such position, for example
// because Linux was writing to the log itself.
u8 *end_of_log(UbifsVolume *volume) {
  const ubifs_info *c = ubifs_mounted();
  const ubi_volume *ubi_volume = ubi_find_volume("boot");
  std::vector<u8> buffer(size_t(c->leb_size));
  u8 *end = nullptr;
  int lnum = c->lhead_lnum;
  do {
    auto leb = ubifs_scan(c, lnum, 0, buffer.data(), true);
    if (!leb) return nullptr;
    if (leb->empty() || leb->nodes().front().sqnum < c->cs_sqnum) break;
    size_t block = size_t(ubi_volume->eba_tbl[lnum]) * volume->flash.mtd.erasesize;
    end = leb->endpt < c->leb_size ? &volume->flash.data[block + size_t(ubi_volume->ubi->leb_start + leb->endpt)]
                                   : nullptr;
    lnum = lnum == c->log_last ? UBIFS_LOG_LNUM : lnum + 1;
  } while (lnum != c->lhead_lnum);
  return end;
}

TEST(UbifsKilledLinux, AnotherWriteThatIsCutShortChangesNothing) {
  if (images().empty()) GTEST_SKIP() << "needs tests/linux/make_killed_flash";
  int torn = 0;
  for (const std::string &name : images()) {
    SCOPED_TRACE(name);
    UbifsVolume volume{name + ".img", geometry_of(name)};
    ASSERT_TRUE(volume.mount()) << console_output;
    const Files before = read_all(&volume, name);
    u8 *end = end_of_log(&volume);
    if (!end) continue;
    const ubifs_ch header{.magic = UBIFS_NODE_MAGIC, .len = sizeof(ubifs_ref_node), .node_type = UBIFS_REF_NODE};
    memcpy(end, &header, sizeof header);
    ASSERT_TRUE(volume.mount()) << console_output;
    EXPECT_TRUE(read_all(&volume, name) == before);
    torn++;
  }
  EXPECT_GT(torn, 0);
}

// The power can fail after new data was written, but before the inode with the file's new size.
TEST(UbifsKilledLinux, FilesAreAsLongAsTheirDataInTheJournal) {
  if (images().empty()) GTEST_SKIP() << "needs tests/linux/make_killed_flash";
  int restored = 0;
  for (const std::string &name : images()) {
    UbifsVolume volume{name + ".img", geometry_of(name)};
    ASSERT_TRUE(volume.mount()) << console_output;
    const Files before = read_all(&volume, name);
    for (size_t at = 0; at < volume.flash.data.size(); at += 8) {
      auto *ino = reinterpret_cast<ubifs_ino_node *>(&volume.flash.data[at]);
      bool is_long_file = ino->ch.magic == UBIFS_NODE_MAGIC && ino->ch.node_type == UBIFS_INO_NODE &&
                          ino->ch.len == sizeof *ino && ino->size > 4096 &&
                          ino->ch.crc == ubifs_node_crc(ino, sizeof *ino);  // incomplete ones stay invalid
      if (!is_long_file) continue;
      ino->size = 4096;
      ino->ch.crc = ubifs_node_crc(ino, sizeof *ino);
    }
    ASSERT_TRUE(volume.mount()) << console_output;
    for (const auto &[path, data] : before) {
      std::string now = volume.read(path);
      EXPECT_TRUE(data.starts_with(now)) << path;
      restored += data.size() > 4096 && now == data;
    }
  }
  EXPECT_GT(restored, 0);
}

}  // namespace
}  // namespace tarn
