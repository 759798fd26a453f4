// Lists the protocols of a handle. The functions that search for handles and protocols are declared in object.h.
#pragma once

#include "efi/core/object.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_protocols_per_handle(efi_handle_t handle, efi_guid_t ***protocols, size_t *count);

}  // namespace tarn
