// Boot options and the choice among them.
#pragma once

#include "efi/api/device_path.h"
#include "efi/api/types.h"

namespace tarn {

constexpr u32 LOAD_OPTION_ACTIVE = 1;

struct efi_load_option {
  u32 attributes;
  u16 file_path_length;
  char16_t *label;
  efi_device_path *file_path;
  const u8 *optional_data;
};

// Loads the image to boot; the options are heap memory that must live as long as it runs.
efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options);
efi_status_t efi_set_load_options(efi_handle_t handle, size_t size, void *load_options);
// The file that follows the vendor node with this GUID in the option that is being booted.
efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid);

}  // namespace tarn
