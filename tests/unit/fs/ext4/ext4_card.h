// A card with an ext2, ext3 or ext4 volume, which the usual host tools create, fill and check. The volume is in a
// partition, and the blocks around it must never change.
#pragma once

#include "fake_disk.h"
#include "fs/ext4/ext4.h"
#include "fs/sample_files.h"

namespace tarn {

class Ext4Card {
 public:
  // `blocks` is the volume's size in blocks of the device. Paths that begin with "@" create symbolic links to the path
  // in their contents.
  Ext4Card(const std::string &mke2fs_options, const Files &files, lbaint_t blocks = 12 * MiB / 512);
  explicit Ext4Card(const std::string &image);  // a copy of the file
  ~Ext4Card();

  // Runs a shell command on the host. It can read and change the volume as a file, whose name replaces {} in the
  // command. Returns what the command prints, and its exit status in `status`.
  std::string tool(const std::string &command, int *status = nullptr);
  // Returns what e2fsck complains about, or "" if the volume is clean.
  std::string complaints();

  // --- Access through the loader ---
  ObjectPtr<FileSystem> select();  // null if the loader rejects the volume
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
