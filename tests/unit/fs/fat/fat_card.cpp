/*
 * Keeps a disk in memory whose only partition holds a FAT volume, and lets host tools and the
 * loader take turns on the same bytes. Formatting, filling and checking go through tool(), which
 * copies the volume to a temporary image file, runs a shell command and copies the result back.
 * Reading, writing and listing go through a loader object made for each call. Code that changes
 * the disk's bytes directly has to drop the block cache afterwards, or the loader may see old
 * blocks.
 */
#include "fat_card.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <unistd.h>

#include <gtest/gtest.h>

namespace tarn {
namespace {

constexpr u8 kNeighbour = 0xa5;
constexpr size_t kPartitionTable = 446;

}  // namespace

std::string describe(const Files &files) {
  std::string text;
  for (const auto &[path, data] : files) {
    text += path + " " + std::to_string(data.size()) + " " + std::to_string(std::hash<std::string>{}(data)) + "\n";
  }
  return text;
}

FatCard::FatCard(const std::string &mkfs_options, lbaint_t blocks)
    : disk{"host", 0, blocks + 2 * kStart}, blocks_{blocks} {
  char name[] = "/tmp/fatXXXXXX";
  close(mkstemp(name));
  image_ = name;
  // The pattern has to come first, since it would wipe out the partition table and the volume.
  std::ranges::fill(disk.data, kNeighbour);
  std::fill_n(volume(), volume_size(), 0);
  write_partition_table();
  int status;
  std::string output = tool("mkfs.vfat " + mkfs_options + " {}", &status);
  EXPECT_EQ(status, 0) << output;
  EXPECT_TRUE(open_fat(&disk.device, {.start = kStart, .size = blocks_, .blksz = disk.device.blksz}));
}

FatCard::~FatCard() {
  unlink(image_.c_str());
  EXPECT_TRUE(neighbours_untouched());
}

void FatCard::write_partition_table() {
  u8 *table = &disk.data[kPartitionTable];
  memset(table, 0, 64);
  table[4] = 0x0c;
  const le32 place[] = {u32(kStart), u32(blocks_)};
  memcpy(table + 8, place, sizeof place);
  // The table's 64 bytes start at 446, so these are bytes 510 and 511, the end of the first block.
  table[64] = 0x55;
  table[65] = 0xaa;
  part_init(&disk.device);
}

void FatCard::restore(const std::vector<u8> &data) {
  disk.data = data;
  blkcache_invalidate(-1, 0);
}

bool FatCard::neighbours_untouched() const {
  auto own = [](u8 byte) { return byte == kNeighbour; };
  size_t start = kStart * disk.device.blksz;
  // Skips bytes 446 to 511, which hold the partition table and its signature instead of the
  // pattern.
  return std::all_of(disk.data.begin(), disk.data.begin() + kPartitionTable, own) &&
         std::all_of(disk.data.begin() + 512, disk.data.begin() + start, own) &&
         std::all_of(disk.data.end() - start, disk.data.end(), own);
}

std::string FatCard::tool(const std::string &command, int *status) {
  // The temporary stream is closed at the end of this statement, so the command sees the complete
  // image.
  std::ofstream{image_, std::ios::binary}.write(reinterpret_cast<char *>(volume()), std::streamsize(volume_size()));
  std::string line = "export MTOOLS_SKIP_CHECK=1; " + command;
  for (size_t at; (at = line.find("{}")) != line.npos;) line.replace(at, 2, image_);
  FILE *pipe = popen((line + " 2>&1").c_str(), "r");
  std::string output;
  // An int keeps a 0xff byte in binary output distinct from EOF.
  for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
  int result = pclose(pipe);
  if (status) *status = result;
  std::ifstream{image_, std::ios::binary}.read(reinterpret_cast<char *>(volume()), std::streamsize(volume_size()));
  blkcache_invalidate(-1, 0);
  return output;
}

void FatCard::put(const Files &files) {
  char folder[] = "/tmp/filesXXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  std::string script;
  for (const auto &[path, data] : files) {
    if (path.ends_with('/')) {
      script += "mmd -i {} '::" + path.substr(0, path.size() - 1) + "' && ";
      continue;
    }
    // A hash of the path gives a flat host name, whatever slashes or spaces the path contains.
    std::string name = folder + ("/" + std::to_string(std::hash<std::string>{}(path)));
    std::ofstream{name, std::ios::binary} << data;
    script += "mcopy -i {} " + name + " '::" + path + "' && ";
  }
  int status;
  // The && chain stops at the first failure, so status 0 means that every copy succeeded.
  std::string output = tool(script + "rm -r " + folder, &status);
  ASSERT_EQ(status, 0) << output;
}

std::string FatCard::complaints() {
  int status;
  std::string output = tool("fsck.vfat -n {}", &status);
  // The number of free clusters may be unknown, and small volumes may be FAT32. The last line is a summary.
  const char *harmless[] = {"fsck.fat ",       "Free cluster summary uninitialized",  "Warning: Filesystem is FAT32",
                            "  but has only ", "  This may lead to problems on some", image_.c_str()};
  std::string found;
  for (size_t at = 0, end; (end = output.find('\n', at)) != output.npos; at = end + 1) {
    std::string line = output.substr(at, end - at);
    if (std::ranges::none_of(harmless, [&](const char *start) { return line.starts_with(start); }))
      found += line + "\n";
  }
  // If the tool fails but each line was filtered out as harmless, its whole output counts as the
  // complaint.
  return found + (status && found.empty() ? output : "");
}

std::string FatCard::read(const std::string &path, loff_t offset, loff_t size) {
  auto whole = loader().size(path.c_str());
  if (!whole) return "error " + std::to_string(whole.error());
  // Size 0 means up to the end: offset 99,999 in a file of 100,000 bytes gives 1 byte, and an
  // offset beyond the end gives none.
  std::string data(size ? size_t(size) : size_t(std::max<loff_t>(loff_t(*whole) - offset, 0)), 0);
  auto done = loader().read(path.c_str(), bytes_at(data.data(), data.size()), u64(offset));
  if (!done) return "error " + std::to_string(done.error());
  data.resize(*done);
  return data;
}

int FatCard::write(const std::string &path, const std::string &data, loff_t position) {
  return loader().write_at(path.c_str(), position, bytes_at(data.data(), data.size()));
}

Files FatCard::files(const std::string &directory) {
  Files found;
  auto stream = loader().open_directory(directory.c_str());
  // Errors become file names, so that comparing or describing the result reveals them.
  if (!stream) return {{"error " + std::to_string(stream.error()), ""}};
  auto entry = (*stream)->next();
  for (; entry && *entry; entry = (*stream)->next()) {
    std::string name = (*entry)->name, path = directory + name;
    if (name == "." || name == "..") continue;
    if ((*entry)->type == FS_DT_DIR) {
      found[path + "/"];
      found.merge(files(path + "/"));
    } else {
      found[path] = read(path);
    }
  }
  if (!entry) found["error " + std::to_string(entry.error())];
  return found;
}

}  // namespace tarn
