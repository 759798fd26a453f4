// Reading a whole file that a device path names.
#pragma once

#include "efi/api/device_path.h"
#include "efi/memory/memory.h"

namespace tarn {

struct FileContents {
  void *data;
  size_t size;

  // Only for contents that were read by read_file_by_path().
  void free() { efi_free_pages(reinterpret_cast<u64>(data), efi_size_in_pages(size)); }
};

[[nodiscard]] efi_status_t read_file_by_path(bool boot_policy, efi_device_path *path, FileContents *file);

}  // namespace tarn
