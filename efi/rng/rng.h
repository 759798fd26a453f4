// Random numbers for applications.
#pragma once

#include "efi/api/rng.h"

namespace tarn {

efi_status_t efi_rng_register();

}  // namespace tarn
