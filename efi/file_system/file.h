// An open file or directory. File systems are only open during a call, so it is little more than a path.
#pragma once

#include <optional>

#include "common/heap/owner.h"
#include "drivers/block/partitions/part.h"
#include "efi/api/device_path.h"
#include "efi/api/file_system.h"
#include "efi/file_system/path.h"
#include "fs/fs.h"
#include "lib/error_codes.h"

namespace tarn {

struct file_system {
  efi_simple_file_system_protocol base;
  efi_device_path *dp;
  blk_desc *desc;  // null when the disk is gone
  int part;        // below 1: the whole disk
  NameForm names;
  int open_files;

  // Opens the file system for a single call of a service: the medium may be exchanged before the next call.
  [[nodiscard]] std::expected<fs::Volume, int> open() const {
    if (!desc) return std::unexpected{-ENODEV};
    return fs::open(desc, part);
  }
};

struct file_handle {
  efi_file_handle base;
  file_system *fs;
  s64 offset;  // of a directory: the number of entries read
  bool isdir;
  u64 open_mode;
  std::optional<fs::Directory> entries;
  const fs_dirent *entry;  // read, but not given to the application yet
  HeapPtr<char> path;

  ~file_handle() { fs->open_files--; }

  void rewind() {
    entries.reset();
    entry = nullptr;
    offset = 0;
  }
  bool writable() const { return open_mode & EFI_FILE_MODE_WRITE; }
  [[nodiscard]] std::expected<s64, efi_status_t> size() const;
};

inline file_handle *to_fh(efi_file_handle *file) { return reinterpret_cast<file_handle *>(file); }

// The services that are defined in transfer.cpp and information.cpp. The protocol's table is in file.cpp.
[[nodiscard]] efi_status_t efi_file_read_int(efi_file_handle *file, size_t *buffer_size, void *buffer);
[[nodiscard]] efi_status_t efi_file_write_int(efi_file_handle *file, size_t *buffer_size, const void *buffer);
[[nodiscard]] efi_status_t efi_file_getinfo(efi_file_handle *file, const efi_guid_t *info_type, size_t *buffer_size,
                                            void *buffer);
[[nodiscard]] efi_status_t efi_file_setinfo(efi_file_handle *file, const efi_guid_t *info_type, size_t buffer_size,
                                            void *buffer);

}  // namespace tarn
