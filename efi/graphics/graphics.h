// The display for applications.
#pragma once

#include "efi/api/graphics_output.h"

namespace tarn {

// Returns EFI_SUCCESS without installing the protocol if there is no display.
[[nodiscard]] efi_status_t efi_gop_register();

}  // namespace tarn
