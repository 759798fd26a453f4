// The self-test: an application that the loader carries as part of itself.
#pragma once

#include "efi/api/types.h"

namespace tarn {

struct efi_system_table;

// The application's entry point. It uses nothing but the tables that it is given.
[[nodiscard]] efi_status_t efi_selftest(efi_handle_t image, efi_system_table *system_table);
// Runs it as "bootefi selftest" does; the environment variable "efi_selftest" selects a test.
[[nodiscard]] efi_status_t efi_run_selftest();

}  // namespace tarn
