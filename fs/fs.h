// File access. fs::open() detects the file system of a partition; the volume is closed by its destructor. Several
// volumes may be open at a time. Long-lived code should open the volume anew for each task, because media may be
// exchanged.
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

// An open directory, which may outlive its volume.
class Directory {
 public:
  Directory(Directory &&);
  ~Directory();

  // Returns the next entry, valid until the next call, or null after the last one.
  [[nodiscard]] std::expected<const fs_dirent *, int> next();

 private:
  friend class Volume;
  Directory(ObjectPtr<fs_dir_stream> stream, const blk_desc *device);

  ObjectPtr<fs_dir_stream> stream_;
  const blk_desc *device_;  // null if the file system needs no block device
  uclass_id interface_;     // these two find the device, to check that it still exists
  int number_;
};

// Errors are negative numbers. -ENOENT always means that there is no such file. After other errors, don't create or
// replace the file: it may exist, and its contents would be lost. Only -EBADMSG from read() means that they are lost
// already.
class Volume {
 public:
  Volume(Volume &&);
  ~Volume();

  int type() const;
  const char *type_name() const;

  [[nodiscard]] int list(const char *directory);  // prints the entries
  bool exists(const char *path);                  // false also if it can't be read: use size() before writing
  [[nodiscard]] std::expected<u64, int> size(const char *path);
  // Reads from `offset` up to the end of the file or of the buffer. The buffer's address is not checked: see
  // memory_map/ram.h.
  [[nodiscard]] std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset = 0);
  [[nodiscard]] std::expected<Directory, int> open_directory(const char *path);

  // The file ends after the written data.
  [[nodiscard]] int write(const char *path, ByteView data, u64 offset = 0);
  // Changes existing bytes of a file, and keeps those after them.
  [[nodiscard]] int patch(const char *path, ByteView data, u64 offset);
  // Replaces the contents of a file. Even if this is interrupted, the file has either the old or the new contents. This
  // requires space for both at the same time: without it, replace() fails, while write() deletes the old contents
  // first.
  [[nodiscard]] int replace(const char *path, ByteView contents);
  // Whether a new file of this size fits. Meant for optional files, because a failed attempt to write one prints an
  // error. Returns true if the file system can't tell.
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
  u32 generation_ = 0;  // of the block cache, when `system_` was opened
};

// Return -ENODATA only if the partition holds no file system of this type. If the device or partition can't be found,
// the first function returns -ENODEV, and the second one -ENODEV or the error of part_get_info(). For the second one, a
// partition number below 1 means the whole disk; if `device` is another area of an eMMC, such as a boot area, the main
// area is used instead.
[[nodiscard]] std::expected<Volume, int> open(const char *interface, const char *device, int type = FS_TYPE_ANY);
[[nodiscard]] std::expected<Volume, int> open(blk_desc *device, int partition);

}  // namespace fs
}  // namespace tarn
