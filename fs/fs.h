// File access. Opening a device finds out what file system it holds; the volume closes by itself. Several volumes may
// be open at a time. Who lives long opens one for each task, since media are exchanged.
#pragma once

#include <expected>

#include "common/heap/owner.h"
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

class FileSystem;

namespace fs {

// Outlives its volume.
class Directory {
 public:
  Directory(Directory &&);
  ~Directory();

  // The next entry, valid until the next call; null behind the last.
  [[nodiscard]] std::expected<const fs_dirent *, int> next();

 private:
  friend class Volume;
  Directory(ObjectPtr<fs_dir_stream> stream, const blk_desc *device);

  ObjectPtr<fs_dir_stream> stream_;
  const blk_desc *device_;  // null: none is needed
  uclass_id interface_;     // these two tell whether the device is still there
  int number_;
};

// Errors are negative numbers. -ENOENT only says that there is no such file: who makes or replaces one that can't be
// read would lose what it holds. That is lost already where reading gives -EBADMSG.
class Volume {
 public:
  Volume(Volume &&);
  ~Volume();

  int type() const;
  const char *type_name() const;

  [[nodiscard]] int list(const char *directory);  // prints
  bool exists(const char *path);  // for those who only read: size() tells a missing file from one that can't be read
  [[nodiscard]] std::expected<u64, int> size(const char *path);
  // Fills the buffer as far as the file goes. Where it lies is not checked: see memory_map/ram.h.
  [[nodiscard]] std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset = 0);
  [[nodiscard]] std::expected<Directory, int> open_directory(const char *path);

  // The file ends where the data end.
  [[nodiscard]] int write(const char *path, ByteView data, u64 offset = 0);
  // Changes bytes that the file has already, and leaves those behind them.
  [[nodiscard]] int patch(const char *path, ByteView data, u64 offset);
  // Gives the file these contents. Whatever happens, it has the old ones or the new: where the volume has no room for
  // both, this fails, while write() gives up the old ones first.
  [[nodiscard]] int replace(const char *path, ByteView contents);
  // Whether a new file of this size fits, for those who can do without it: writing it would complain. Where nobody can
  // tell, it is worth a try.
  [[nodiscard]] bool has_room(u64 size);
  [[nodiscard]] int remove(const char *path);  // a file or an empty directory
  [[nodiscard]] int make_directory(const char *path);
  [[nodiscard]] int make_link(const char *path, const char *target);

 private:
  friend std::expected<Volume, int> open(const char *interface, const char *device, int type);
  friend std::expected<Volume, int> open(blk_desc *device, int partition);
  Volume();
  [[nodiscard]] std::expected<Volume, int> find_type(int type);
  [[nodiscard]] int refresh();

  blk_desc *device_ = nullptr;
  disk_partition partition_;
  const fstype_info *type_ = nullptr;
  ObjectPtr<FileSystem> system_;
  u32 generation_ = 0;  // of the block cache, when it was opened
};

// -ENODEV without the device or the partition, -ENODATA only when it holds no file system of the type.
[[nodiscard]] std::expected<Volume, int> open(const char *interface, const char *device, int type = FS_TYPE_ANY);
[[nodiscard]] std::expected<Volume, int> open(blk_desc *device, int partition);  // of its main area; below 1: the whole

}  // namespace fs
}  // namespace tarn
