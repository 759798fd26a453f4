// Stands in for this folder until it is built: there is no such protocol.
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"

namespace tarn {

efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options) { return EFI_NOT_FOUND; }
efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid) { return nullptr; }
efi_status_t efi_initrd_register() { return EFI_SUCCESS; }
efi_status_t efi_initrd_deregister() { return EFI_SUCCESS; }

}  // namespace tarn
