// Stands in for this folder until it is built: there is no such protocol.
#include "efi/capsule/capsule.h"

namespace tarn {

efi_status_t efi_esrt_register() { return EFI_SUCCESS; }
efi_status_t efi_load_capsule_drivers() { return EFI_SUCCESS; }
efi_status_t efi_launch_capsules() { return EFI_UNSUPPORTED; }

}  // namespace tarn
