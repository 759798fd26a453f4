// Stands in for this folder until it is built: there are no boot options.
#include "efi/api/image.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/core/object.h"

namespace tarn {

efi_status_t efi_bootmgr_load(efi_handle_t *handle, void **load_options) { return EFI_NOT_FOUND; }
efi_device_path *efi_get_dp_from_boot(const efi_guid_t *guid) { return nullptr; }
efi_status_t efi_initrd_register() { return EFI_SUCCESS; }
efi_status_t efi_initrd_deregister() { return EFI_SUCCESS; }

efi_status_t efi_set_load_options(efi_handle_t handle, size_t size, void *load_options) {
  auto *info = efi_interface<efi_loaded_image>(handle, efi_guid_loaded_image);
  if (!info) return EFI_INVALID_PARAMETER;
  info->load_options = load_options;
  info->load_options_size = u32(size);
  return EFI_SUCCESS;
}

}  // namespace tarn
