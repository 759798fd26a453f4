// Random numbers for applications.
#pragma once

#include "efi/api/rng.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_rng_register();

}  // namespace tarn
