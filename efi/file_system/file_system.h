// Files of the loader's file systems for applications and for UEFI's own use.
#pragma once

#include "efi/api/device_path.h"
#include "efi/api/file_system.h"

namespace tarn {

struct blk_desc;

// The disk's handle owns the volume. When the disk is gone, efi_end_simple_file_system() makes all further access fail.
// efi_free_simple_file_system() then frees the volume, or returns false while files are still open.
[[nodiscard]] efi_status_t efi_create_simple_file_system(blk_desc *desc, int part, efi_device_path *dp,
                                                         efi_simple_file_system_protocol **fsp);
void efi_end_simple_file_system(efi_simple_file_system_protocol *volume);
[[nodiscard]] bool efi_free_simple_file_system(efi_simple_file_system_protocol *volume);
efi_file_handle *efi_file_from_path(efi_device_path *fp);
[[nodiscard]] efi_status_t efi_file_size(efi_file_handle *fh, u64 *size);

}  // namespace tarn
