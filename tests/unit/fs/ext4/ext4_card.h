// A card with an ext2, ext3 or ext4 volume that ordinary tools make, fill and check. The volume lies in a partition;
// what lies around it must never change.
#pragma once

#include "fake_disk.h"
#include "fs/ext4/ext4.h"
#include "fs/sample_files.h"

namespace tarn {

class Ext4Card {
 public:
  // `blocks` of the device. Paths that begin with "@" stand for symbolic links, whose text is the content.
  Ext4Card(const std::string &mke2fs_options, const Files &files, lbaint_t blocks = 12 * MiB / 512);
  explicit Ext4Card(const std::string &image);  // a copy of the file
  ~Ext4Card();

  // Runs a tool on the volume; {} in the command stands for its file. Returns what it prints, and its exit status.
  std::string tool(const std::string &command, int *status = nullptr);
  // What e2fsck finds wrong; empty when all is well.
  std::string complaints();

  // Through the loader.
  ObjectPtr<FileSystem> select();  // null when it is refused
  std::string read(const std::string &path, loff_t offset = 0, loff_t size = 0);
  int write(const std::string &path, const std::string &data);
  int link(const std::string &path, const std::string &text);
  std::string list(const std::string &path);

  std::span<u8> volume() { return std::span{disk.data}.subspan(kStart * 512, disk.data.size() - 2 * kStart * 512); }
  bool neighbours_untouched() const;

  static constexpr lbaint_t kStart = 64;
  FakeDisk disk;

 private:
  std::string image_;
};

}  // namespace tarn
