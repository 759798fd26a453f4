// The UEFI self-test: an application that is part of the loader's image.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_system_table;

// The application's entry point. It only uses the tables passed to it.
[[nodiscard]] efi_status_t efi_selftest(efi_handle_t image, efi_system_table *system_table);
// Runs the application for "bootefi selftest". The environment variable "efi_selftest" selects a test.
[[nodiscard]] efi_status_t efi_run_selftest();

}  // namespace tarn
