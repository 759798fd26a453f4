// The table of boot services.
#pragma once

#include "efi/api/boot_services.h"

namespace tarn {

extern efi_boot_services efi_boot_services_table;

}  // namespace tarn
