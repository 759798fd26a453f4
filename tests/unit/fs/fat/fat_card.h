// A card with a FAT volume, which the usual host tools create, fill and check. The volume is in a partition, and the
// blocks around it must never change.
#pragma once

#include <string>

#include "fake_disk.h"
#include "fs/fat/fat.h"
#include "fs/sample_files.h"

namespace tarn {

std::string describe(const Files &files);  // a short line for each file, for messages

class FatCard {
 public:
  explicit FatCard(const std::string &mkfs_options, lbaint_t blocks);
  ~FatCard();

  // Runs a shell command on the host. It can read and change the volume as a file, whose name replaces {} in the
  // command. Returns what the command prints, and its exit status in `status`.
  std::string tool(const std::string &command, int *status = nullptr);
  void put(const Files &files);  // with host tools
  // Returns what fsck.vfat complains about, or "" if the volume is sound.
  std::string complaints();

  // --- Access through the loader ---
  std::string read(const std::string &path, loff_t offset = 0, loff_t size = 0);
  int write(const std::string &path, const std::string &data, loff_t position = 0);
  Files files(const std::string &directory = "");  // directories end in "/" and have no contents
  FatFileSystem loader() { return {&disk.device, {.start = kStart, .size = blocks_, .blksz = disk.device.blksz}}; }
  void restore(const std::vector<u8> &data);

  u8 *volume() { return &disk.data[kStart * disk.device.blksz]; }
  size_t volume_size() const { return blocks_ * disk.device.blksz; }
  bool neighbours_untouched() const;

  static constexpr lbaint_t kStart = 8;
  FakeDisk disk;

 private:
  void write_partition_table();

  lbaint_t blocks_;
  std::string image_;
};

}  // namespace tarn
