// Provides the initial RAM disk that is named in a boot option to the Linux kernel being started.
#pragma once

#include "efi/api/device_path.h"

namespace tarn {

// The path that names the RAM disk in a boot option: `file` after the vendor node that marks it. Returns pool memory,
// or null.
efi_device_path *efi_initrd_option_path(const efi_device_path *file);

[[nodiscard]] efi_status_t efi_initrd_register();
[[nodiscard]] efi_status_t efi_initrd_deregister();

}  // namespace tarn
