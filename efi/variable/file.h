// The file with the non-volatile variables, on the EFI system partition. It has the same layout as the store.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct udevice;

// Reads the file into a new store. Also succeeds if there is no usable file.
[[nodiscard]] efi_status_t efi_var_from_file();
// If the file's medium was removed, reads the file on the present medium. The store then has the non-volatile variables
// of that file. Unsaved ones are kept only if it is the same file as before, or if there was none before.
void efi_var_catch_up(bool before_change = false);
[[nodiscard]] efi_status_t efi_var_to_file(bool even_if_full);
// Whether there is a system partition on which the last change couldn't be saved.
bool efi_var_change_got_lost();
// Whether a device is a partition of the disk that contains the file.
bool efi_shares_disk_with_variables(const udevice *device);

}  // namespace tarn
