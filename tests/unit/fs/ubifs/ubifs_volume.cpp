/*
 * Builds a simulated flash memory with a UBIFS volume and reads it through the loader's own
 * functions. One constructor writes the given files to a temporary folder and runs mkfs.ubifs and
 * ubinize on them, the other loads a finished image, and both attach the flash to UBI. Tests must
 * call mount() before read() or list(), which use whatever volume is mounted. The destructor
 * unmounts, checks that no flash operation was counted since the attachment, and detaches.
 */
#include "ubifs_volume.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "drivers/mtd/ubi/ubi.h"
#include "fs/ubifs/ubifs.h"
#include "host_tools.h"
#include "platform.h"

namespace tarn {
namespace {

namespace filesystem = std::filesystem;

constexpr char kName[] = "ubifs_flash";

void load(FakeFlash *flash, const std::string &image) {
  std::ifstream{image, std::ios::binary}.read(reinterpret_cast<char *>(flash->data.data()),
                                              std::streamsize(flash->data.size()));
}

}  // namespace

UbifsVolume::UbifsVolume(const Files &files, Shape shape) : flash{kName, shape.flash} {
  std::string folder = "/tmp/ubifsXXXXXX";
  EXPECT_TRUE(mkdtemp(folder.data()));
  filesystem::create_directories(folder + "/files");
  for (const auto &[path, data] : files) {
    bool symlink = path.starts_with('@');
    std::string name = folder + "/files/" + path.substr(symlink);
    filesystem::create_directories(filesystem::path(name).parent_path());
    if (symlink) filesystem::create_symlink(data, name);
    else std::ofstream{name, std::ios::binary} << data;
  }
  const FakeFlash::Geometry &geometry = shape.flash;
  std::string unit = std::to_string(geometry.page);
  int lebs = int(geometry.blocks) - 8;
  std::ofstream{folder + "/ini"} << "[boot]\nmode=ubi\nimage=" << folder
                                 << "/volume\nvol_id=0\nvol_type=dynamic\nvol_size=" << lebs * leb_size()
                                 << "\nvol_name=boot\n";
  // mkfs.ubifs gets a unit of at least 8 even if a flash page has 1 byte; an -m among the shape's
  // options comes later and replaces it.
  through_tool("cd " + folder + " && export PATH=$PATH:/usr/sbin && mkfs.ubifs -r files -o volume -m " +
               std::to_string(std::max(geometry.page, 8u)) + " -e " + std::to_string(leb_size()) + " -c " +
               std::to_string(lebs) + " " + shape.mkfs_options + " && ubinize -o image -m " + unit + " -p " +
               std::to_string(geometry.block) + " ini");
  load(&flash, folder + "/image");
  filesystem::remove_all(folder);
  attach();
}

UbifsVolume::UbifsVolume(const std::string &image, FakeFlash::Geometry geometry) : flash{kName, geometry} {
  load(&flash, image);
  attach();
}

void UbifsVolume::attach() {
  console_output.clear();
  EXPECT_EQ(ubi_part(kName, nullptr), 0) << console_output;
  // Attaching may write to the flash, so the count starts after it.
  flash.operations = 0;
}

UbifsVolume::~UbifsVolume() {
  if (ubifs_is_mounted()) cmd_ubifs_umount();
  EXPECT_EQ(flash.operations, 0);
  ubi_detach();
}

int UbifsVolume::header_size() const {
  int unit = int(flash.mtd.writesize);
  // The two UBI headers take a page each, so 4096 bytes with pages of 2048, but 64 bytes each with
  // small pages.
  return unit > 64 ? 2 * unit : 128;
}

u8 *UbifsVolume::leb(int lnum) {
  constexpr int kLayoutBlocks = 2;  // ubinize writes the layout volume first
  return &flash.data[size_t(kLayoutBlocks + lnum) * flash.mtd.erasesize + size_t(header_size())];
}

bool UbifsVolume::mount() {
  console_output.clear();
  return !cmd_ubifs_mount("ubi0_0");
}

std::string UbifsVolume::read(const std::string &path, loff_t offset, loff_t size) {
  auto whole = UbifsFileSystem{}.size(path.c_str());
  if (!whole) return "(none)";
  // A size of 0 means up to the end: 904 bytes for offset 4096 in a file of 5000, and none for
  // offset 8192.
  std::string data(size ? size_t(size) : size_t(std::max<loff_t>(loff_t(*whole) - offset, 0)), 0);
  auto done = UbifsFileSystem{}.read(path.c_str(), bytes_at(data.data(), data.size()), u64(offset));
  data.resize(done.value_or(0));
  return done ? data : "(unreadable)";
}

std::string UbifsVolume::list(const std::string &path) {
  console_output.clear();
  return UbifsFileSystem{}.list(path.c_str()) ? "(none)" : console_output;
}

}  // namespace tarn
