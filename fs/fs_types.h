// What a file system provides. Each serves one volume at a time, from `probe` to `close`.
#pragma once

#include <span>

#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {

// What a row leaves out is refused.
struct fstype_info {
  int fstype;
  const char *name;
  bool null_dev_desc_ok = false;  // needs no block device
  // 0 when the partition holds this file system, which is then ready for the operations below.
  int (*probe)(blk_desc *desc, disk_partition *partition);
  int (*ls)(const char *dirname) = nullptr;  // not needed where directories can be opened
  bool (*exists)(const char *filename);
  std::expected<u64, int> (*size)(const char *filename);
  std::expected<size_t, int> (*read)(const char *filename, ByteSpan buffer, u64 offset);
  int (*write)(const char *filename, ByteView data, u64 offset) = [](const char *, ByteView, u64) { return -ENOSYS; };
  int (*replace)(const char *filename, ByteView contents) = [](const char *, ByteView) { return -ENOSYS; };
  void (*close)() = [] {};
  int (*uuid)(char *uuid_str) = [](char *) { return -ENOSYS; };
  std::expected<fs_dir_stream *, int> (*opendir)(const char *filename) =
      [](const char *) -> std::expected<fs_dir_stream *, int> { return std::unexpected{-ENOSYS}; };
  // Reached only through streams that the same row opened.
  std::expected<const fs_dirent *, int> (*readdir)(fs_dir_stream *dirs) = nullptr;  // null behind the last
  void (*closedir)(fs_dir_stream *dirs) = nullptr;
  int (*unlink)(const char *filename) = [](const char *) { return -ENOSYS; };
  int (*mkdir)(const char *dirname) = [](const char *) { return -ENOSYS; };
  int (*ln)(const char *target, const char *linkname) = [](const char *, const char *) { return -ENOSYS; };
};

// In the order in which they are tried.
std::span<const fstype_info> fs_types();

// Reads any bytes of a partition. `byte_offset` counts from the start of block `sector`.
bool fs_devread(blk_desc *blk, const disk_partition *partition, lbaint_t sector, u64 byte_offset, u64 byte_len,
                void *buf);

}  // namespace tarn
