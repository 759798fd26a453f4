// File access. Opening a device finds out what file system it holds; the volume closes by itself. Several volumes may
// be open at a time. Who lives long opens one for each task, since media are exchanged.
#pragma once

#include <expected>
#include <utility>

#include "drivers/block/partitions/part.h"
#include "lib/bytes.h"
#include "lib/calendar.h"
#include "lib/file_offset.h"

namespace tarn {

constexpr int FS_TYPE_ANY = 0;
constexpr int FS_TYPE_FAT = 1;
constexpr int FS_TYPE_EXT = 2;
constexpr int FS_TYPE_UBIFS = 4;

constexpr uint FS_DT_DIR = 4;
constexpr uint FS_DT_REG = 8;
constexpr uint FS_DT_LNK = 10;

struct fs_dirent {
  uint type;
  loff_t size;
  u32 attr;  // as the file system stores them
  rtc_time create_time, access_time, change_time;
  char name[256];
};

struct fs_dir_stream;
struct fstype_info;

namespace fs {

// Outlives its volume.
class Directory {
 public:
  Directory(Directory &&other) : Directory{other} { other.stream_ = nullptr; }
  ~Directory();

  // The next entry, valid until the next call; null behind the last.
  std::expected<const fs_dirent *, int> next();

 private:
  friend class Volume;
  Directory(const fstype_info *type, fs_dir_stream *stream, const blk_desc *device);
  Directory(const Directory &) = default;

  const fstype_info *type_;
  fs_dir_stream *stream_;
  const blk_desc *device_;  // null: none is needed
  uclass_id interface_;     // these two tell whether the device is still there
  int number_;
};

// Errors are negative numbers.
class Volume {
 public:
  Volume(Volume &&other) : Volume{other} { other.number_ = 0; }
  ~Volume();

  int type() const;
  const char *type_name() const;

  int list(const char *directory);  // prints
  bool exists(const char *path);
  std::expected<u64, int> size(const char *path);
  // Fills the buffer as far as the file goes. Where it lies is not checked: see dram_make_usable.
  std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset = 0);
  std::expected<Directory, int> open_directory(const char *path);

  // The file ends where the data end.
  [[nodiscard]] int write(const char *path, ByteView data, u64 offset = 0);
  // Gives the file these contents. Whatever happens, it has the old ones or the new: where the volume has no room for
  // both, this fails, while write() gives up the old ones first.
  [[nodiscard]] int replace(const char *path, ByteView contents);
  [[nodiscard]] int remove(const char *path);  // a file or an empty directory
  [[nodiscard]] int make_directory(const char *path);
  [[nodiscard]] int make_link(const char *path, const char *target);

 private:
  friend std::expected<Volume, int> open(const char *interface, const char *device, int type);
  friend std::expected<Volume, int> open(blk_desc *device, int partition);
  Volume() = default;
  Volume(const Volume &) = default;
  std::expected<Volume, int> find_type(int type);
  int mount();

  blk_desc *device_ = nullptr;
  disk_partition partition_;
  const fstype_info *type_ = nullptr;
  u32 number_ = 0;  // 0 when another object has taken over
};

// -ENODEV without the device or the partition, -ENODATA when it holds no file system of the type.
std::expected<Volume, int> open(const char *interface, const char *device, int type = FS_TYPE_ANY);
std::expected<Volume, int> open(blk_desc *device, int partition);  // below 1: the whole device

}  // namespace fs
}  // namespace tarn
