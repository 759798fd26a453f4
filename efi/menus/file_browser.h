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

// Returns EFI_ABORTED if the user quits without choosing a file. `file` is unchanged then.
[[nodiscard]] efi_status_t eficonfig_process_select_file(eficonfig_select_file_info *file);

}  // namespace tarn
