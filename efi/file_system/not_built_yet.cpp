// Stands in for this folder until it is built: there is no such protocol.
#include "common/heap/heap.h"
#include "efi/file_system/file_system.h"

namespace tarn {

efi_status_t efi_create_simple_file_system(blk_desc *desc, int part, efi_device_path *dp,
                                           efi_simple_file_system_protocol **fsp) {
  *fsp = static_cast<efi_simple_file_system_protocol *>(calloc(1, sizeof **fsp));
  return *fsp ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}
efi_file_handle *efi_file_from_path(efi_device_path *fp) { return nullptr; }
efi_status_t efi_file_size(efi_file_handle *fh, u64 *size) { return EFI_UNSUPPORTED; }

}  // namespace tarn
