// A description of the hardware for operating systems.
#pragma once

#include "efi/api/types.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_smbios_register();

}  // namespace tarn
