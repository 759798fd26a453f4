// The initial RAM disk that a boot option names, for the Linux kernel that is being started.
#pragma once

#include "efi/api/types.h"

namespace tarn {

[[nodiscard]] efi_status_t efi_initrd_register();
[[nodiscard]] efi_status_t efi_initrd_deregister();

}  // namespace tarn
