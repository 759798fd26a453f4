// Starting programs that lie in memory.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Makes a device tree known to what starts next. Without one a tree that is known stays, else the loader's choice
// serves.
[[nodiscard]] efi_status_t efi_install_fdt(void *fdt);
// Loads and runs a program; returns what it returned.
[[nodiscard]] efi_status_t efi_run_image(void *source_buffer, size_t source_size);
// Runs a loaded image under the watchdog. The load options are heap memory that is freed afterwards.
[[nodiscard]] efi_status_t do_bootefi_exec(efi_handle_t handle, void *load_options);
// The value of an environment variable as the image's options. They are the caller's to free.
[[nodiscard]] efi_status_t efi_env_set_load_options(efi_handle_t handle, const char *env_var, char16_t **load_options);

}  // namespace tarn
