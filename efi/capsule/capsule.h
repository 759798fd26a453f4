// Updates of the firmware.
#pragma once

#include "efi/api/capsule.h"

namespace tarn {

efi_status_t efi_esrt_register();
efi_status_t efi_load_capsule_drivers();
efi_status_t efi_launch_capsules();

}  // namespace tarn
