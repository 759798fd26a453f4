// The variables that outlast the power: a file on the EFI system partition, laid out like the store.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct udevice;

// For a new store. Succeeds without a usable file too.
[[nodiscard]] efi_status_t efi_var_from_file();
// Reads the file anew when its medium has gone. The lasting variables are then those that a start would give, and those
// that are in no file yet.
void efi_var_catch_up(bool before_change = false);
// With `must_last` a full partition is no reason to fail.
[[nodiscard]] efi_status_t efi_var_to_file(bool must_last);
// Whether the system partition lacks the last change, because it couldn't be read or written.
bool efi_var_change_got_lost();
// Whether a device is a partition of the disk that the file lies on.
bool efi_is_beside_variables(const udevice *device);

}  // namespace tarn
