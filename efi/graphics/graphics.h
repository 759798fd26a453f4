// The display for applications.
#pragma once

#include "efi/api/graphics_output.h"

namespace tarn {

// Succeeds without a protocol when there is no display.
[[nodiscard]] efi_status_t efi_gop_register();

}  // namespace tarn
