// Stands in until it is built: there is no such protocol.
#include "efi/boot_manager/initrd.h"

namespace tarn {

efi_status_t efi_initrd_register() { return EFI_SUCCESS; }
efi_status_t efi_initrd_deregister() { return EFI_SUCCESS; }

}  // namespace tarn
