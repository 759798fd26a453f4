// Choosing a file on one of the volumes.
#pragma once

#include "common/heap/owner.h"
#include "efi/api/device_path.h"
#include "efi/memory/pool_owner.h"

namespace tarn {

constexpr size_t EFICONFIG_FILE_PATH_MAX = 512;  // UTF-16 units, with the terminator

struct eficonfig_select_file_info {
  PoolPtr<efi_device_path> dp_volume;
  char16_t current_path[EFICONFIG_FILE_PATH_MAX];  // from the volume's root, with backslashes; empty: none chosen
};

// EFI_ABORTED: the user has left without a file, and `file` is as before.
[[nodiscard]] efi_status_t eficonfig_process_select_file(eficonfig_select_file_info *file);

}  // namespace tarn
