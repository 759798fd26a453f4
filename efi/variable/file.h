// The variables that outlast the power: a file on the EFI system partition, laid out like the store.
#pragma once

#include "efi/variable/store.h"
#include "lib/bytes.h"

namespace tarn {

// An image of all variables whose attributes contain the mask, on the heap.
[[nodiscard]] efi_status_t efi_var_collect(efi_var_file **bufp, size_t *lenp, u32 check_attr_mask);
// Adds the variables that the store lacks; `safe`: also those that decide about secure boot.
[[nodiscard]] efi_status_t efi_var_restore(ByteView image, bool safe);
// With `must_last` a full partition is no reason to fail.
[[nodiscard]] efi_status_t efi_var_to_file(bool must_last);
// Whether the system partition lacks the last change, because it couldn't be read or written.
bool efi_var_change_got_lost();
// For a new store. Succeeds without a usable file too.
[[nodiscard]] efi_status_t efi_var_from_file();
// Reads the file of a partition that has come since. The lasting variables are then those that a start with it would
// give, and those that are in no file yet.
void efi_var_catch_up(bool before_change = false);

}  // namespace tarn
