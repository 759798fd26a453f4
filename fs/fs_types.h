// The interface that file systems implement. Operations on several volumes may be nested: an application can provide a
// disk whose data comes from a file on another volume.
#pragma once

#include <span>

#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {

// An open directory, which may outlive its volume.
struct fs_dir_stream : HeapObject {
  [[nodiscard]] virtual std::expected<const fs_dirent *, int> next() = 0;  // null after the last one
};

// An open volume. It is opened anew after any change of its blocks, so it may keep what it has read. Operations that a
// file system doesn't implement fail. -ENOENT must only mean that there is no such file.
class FileSystem : public HeapObject {
 public:
  [[nodiscard]] virtual int list(const char *directory);  // only needed without open_directory()
  [[nodiscard]] virtual std::expected<u64, int> size(const char *path) = 0;
  [[nodiscard]] virtual std::expected<size_t, int> read(const char *path, ByteSpan buffer, u64 offset) = 0;
  [[nodiscard]] virtual int write(const char *, ByteView, u64) { return -ENOSYS; }
  [[nodiscard]] virtual int replace(const char *, ByteView) { return -ENOSYS; }
  [[nodiscard]] virtual int patch(const char *path, ByteView data, u64 offset);  // rewrites the rest of the file, too
  [[nodiscard]] virtual bool has_room(u64) { return true; }
  [[nodiscard]] virtual int uuid(char *) { return -ENOSYS; }
  [[nodiscard]] virtual std::expected<ObjectPtr<fs_dir_stream>, int> open_directory(const char *) {
    return std::unexpected{-ENOSYS};
  }
  [[nodiscard]] virtual int remove(const char *) { return -ENOSYS; }
  [[nodiscard]] virtual int make_directory(const char *) { return -ENOSYS; }
  [[nodiscard]] virtual int make_link(const char *, const char *) { return -ENOSYS; }
};

using OpenedFileSystem = std::expected<ObjectPtr<FileSystem>, int>;

struct fstype_info {
  int fstype;
  const char *name;
  bool null_dev_desc_ok = false;  // needs no block device
  // Returns -ENODATA if the partition doesn't hold this file system.
  OpenedFileSystem (*open)(blk_desc *desc, const disk_partition &partition);
};

// In the order in which they are tried.
std::span<const fstype_info> fs_types();

// Reads any bytes of a partition. `byte_offset` is relative to the start of block `sector`.
[[nodiscard]] bool fs_devread(blk_desc *blk, const disk_partition *partition, lbaint_t sector, u64 byte_offset,
                              u64 byte_len, void *buf);

}  // namespace tarn
