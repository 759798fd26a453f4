// Starting programs that are in memory.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Installs a device tree for the next program. If `fdt` is null, a tree that is already installed is kept; if there is
// none, the loader's default is installed.
[[nodiscard]] efi_status_t efi_install_fdt(void *fdt);
// Loads and runs a program; returns what it returned.
[[nodiscard]] efi_status_t efi_run_image(void *source_buffer, size_t source_size);
// Runs a loaded image under the watchdog. The load options are heap memory that is freed afterwards.
[[nodiscard]] efi_status_t do_bootefi_exec(efi_handle_t handle, void *load_options);
// Sets the value of an environment variable as the image's load options. They are heap memory, which must be freed
// after the image has run; do_bootefi_exec() does that.
[[nodiscard]] efi_status_t efi_env_set_load_options(efi_handle_t handle, const char *env_var, char16_t **load_options);

}  // namespace tarn
