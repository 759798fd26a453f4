// The initial RAM disk that a boot option names, for the Linux kernel that is being started.
#pragma once

#include "efi/api/device_path.h"

namespace tarn {

// How a boot option names the file: behind the node that the kernel looks for. Pool memory, or null.
efi_device_path *efi_initrd_option_path(const efi_device_path *file);

[[nodiscard]] efi_status_t efi_initrd_register();
[[nodiscard]] efi_status_t efi_initrd_deregister();

}  // namespace tarn
