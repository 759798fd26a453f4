/*
 * Keeps a volume in the memory of a simulated disk, between two guard areas of 64 blocks, and
 * copies it to a temporary file and back whenever a host tool works on it. The copy in memory is
 * the one that counts; the file is outdated between two calls of tool(). Reads, writes, links and
 * listings each open the volume anew through select(), so they see what tools or tests have
 * changed in memory. The destructor checks the guard areas.
 */
#include "ext4_card.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include <gtest/gtest.h>

#include "platform.h"

namespace tarn {
namespace {

namespace filesystem = std::filesystem;

constexpr u8 kNeighbour = 0xa5;  // the card's old contents, which must not change around the volume

// mkstemp() replaces the X's in place and creates the file, which reserves the name. The caller
// has to delete it.
std::string temporary(const char *pattern) {
  std::string name = pattern;
  close(mkstemp(name.data()));
  return name;
}

}  // namespace

Ext4Card::Ext4Card(const std::string &mke2fs_options, const Files &files, lbaint_t blocks)
    : disk{"mmc", 0, blocks + 2 * kStart}, image_{temporary("/tmp/ext4XXXXXX")} {
  // This fills the volume's own blocks too, so those that mke2fs leaves alone contain 0xa5 and not
  // zeros.
  std::ranges::fill(disk.data, kNeighbour);
  std::string folder = image_ + ".files/";
  filesystem::create_directory(folder);
  for (const auto &[path, data] : files) {
    // The flag doubles as the number of characters to skip: "@link" becomes "link".
    bool symlink = path.starts_with('@');
    std::string name = folder + path.substr(symlink);
    filesystem::create_directories(filesystem::path(name).parent_path());
    if (symlink) filesystem::create_symlink(data, name);
    else std::ofstream{name, std::ios::binary} << data;
  }
  int status;
  // No size is given, because mke2fs takes it from the file, which tool() makes as large as the
  // volume.
  std::string output =
      tool("mke2fs -q -F -E nodiscard,root_owner=0:0 " + mke2fs_options + " -d " + folder + " {}", &status);
  // ASSERT can't be used in a constructor, as it returns.
  EXPECT_EQ(status, 0) << output;
  filesystem::remove_all(folder);
}

Ext4Card::Ext4Card(const std::string &image)
    : disk{"mmc", 0, filesystem::file_size(image) / 512 + 2 * kStart}, image_{temporary("/tmp/ext4XXXXXX")} {
  std::ranges::fill(disk.data, kNeighbour);
  std::ifstream{image, std::ios::binary}.read(reinterpret_cast<char *>(volume().data()),
                                              std::streamsize(volume().size()));
}

Ext4Card::~Ext4Card() {
  unlink(image_.c_str());
  EXPECT_TRUE(neighbours_untouched());
}

bool Ext4Card::neighbours_untouched() const {
  auto own = [](u8 byte) { return byte == kNeighbour; };
  return std::all_of(disk.data.begin(), disk.data.begin() + kStart * 512, own) &&
         std::all_of(disk.data.end() - kStart * 512, disk.data.end(), own);
}

std::string Ext4Card::tool(const std::string &command, int *status) {
  auto bytes = reinterpret_cast<char *>(volume().data());
  std::ofstream{image_, std::ios::binary}.write(bytes, std::streamsize(volume().size()));
  std::string line = command;
  // This ends because the name of the image contains no braces.
  for (size_t at; (at = line.find("{}")) != line.npos;) line.replace(at, 2, image_);
  // The parentheses make the redirection apply to all commands of the line, not just the last.
  FILE *pipe = popen(("export PATH=$PATH:/usr/sbin:/sbin; (" + line + ") 2>&1").c_str(), "r");
  std::string output;
  for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
  // This is a wait status and not the plain exit code, so callers should only compare it with 0.
  int result = pclose(pipe);
  if (status) *status = result;
  std::ifstream{image_, std::ios::binary}.read(bytes, std::streamsize(volume().size()));
  return output;
}

std::string Ext4Card::complaints() {
  int status;
  // -f checks even a volume that is marked as clean, and -n changes nothing.
  std::string output = tool("e2fsck -fn {}", &status);
  return status ? output : "";
}

ObjectPtr<FileSystem> Ext4Card::select() {
  blkcache_invalidate(-1, 0);  // tools and tests change blocks without telling the loader
  blk_count_change();
  auto opened = open_ext4(&disk.device, {.start = kStart, .size = volume().size() / 512, .blksz = 512});
  return opened ? std::move(*opened) : ObjectPtr<FileSystem>{};
}

std::string Ext4Card::read(const std::string &path, loff_t offset, loff_t size) {
  auto card = select();
  if (!card) return "(none)";
  auto whole = card->size(path.c_str());
  if (!whole) return "(none)";
  // A size of 0 means the rest of the file. An offset behind the end gives an empty buffer instead
  // of a negative size.
  std::string data(size ? size_t(size) : size_t(std::max<loff_t>(loff_t(*whole) - offset, 0)), 0);
  auto done = card->read(path.c_str(), bytes_at(data.data(), data.size()), u64(offset));
  data.resize(done.value_or(0));
  return done ? data : "(unreadable)";
}

int Ext4Card::write(const std::string &path, const std::string &data) {
  auto card = select();
  return card ? card->write(path.c_str(), bytes_at(data.data(), data.size()), 0) : -1;
}

int Ext4Card::link(const std::string &path, const std::string &text) {
  auto card = select();
  return card ? card->make_link(path.c_str(), text.c_str()) : -1;
}

std::string Ext4Card::list(const std::string &path) {
  console_output.clear();
  if (auto card = select()) (void)card->list(path.c_str());  // reports errors itself
  return console_output;
}

}  // namespace tarn
