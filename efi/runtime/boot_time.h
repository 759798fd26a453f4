// Those run-time services that need the loader's drivers, until ExitBootServices replaces them.
#pragma once

#include "efi/api/runtime_services.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_get_time_boottime(efi_time *time, efi_time_cap *capabilities);
[[nodiscard]] efi_status_t efi_set_time_boottime(efi_time *time);
void efi_reset_system_boottime(efi_reset_type type, efi_status_t status, ulong data_size, void *data);

}  // namespace tarn
