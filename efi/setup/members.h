// The initialisation steps that are implemented in this folder.
#pragma once

#include "efi/api/types.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_root_node_register();
[[nodiscard]] efi_status_t efi_initialize_system_table();
[[nodiscard]] efi_status_t efi_ecpt_register();
[[nodiscard]] efi_status_t efi_watchdog_register();

}  // namespace tarn
