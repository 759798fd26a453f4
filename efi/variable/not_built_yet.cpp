// Stands in for this folder until it is built: there is no such protocol.
#include "efi/variable/variable.h"

namespace tarn {

// Reports success, so a caller that checks the status can continue its start.
efi_status_t efi_init_variables() { return EFI_SUCCESS; }
void efi_variables_boot_exit_notify() {}
// None of the outputs is written, so callers must look at the status before they use the size or
// the attributes.
efi_status_t efi_get_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 *attributes, size_t *data_size,
                                  void *data, u64 *timep) {
  return EFI_NOT_FOUND;
}
// This status also marks the normal end of a listing, so a loop over the names ends at once.
efi_status_t efi_get_next_variable_name_int(size_t *name_size, char16_t *name, efi_guid_t *vendor) {
  return EFI_NOT_FOUND;
}
// Accepts the value without keeping it: reading it afterwards still gives EFI_NOT_FOUND.
efi_status_t efi_set_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 attributes, size_t data_size,
                                  const void *data, bool ro_check) {
  return EFI_SUCCESS;
}
efi_status_t efi_get_variable(const char16_t *name, const efi_guid_t *vendor, u32 *attributes, size_t *data_size,
                              void *data) {
  return EFI_NOT_FOUND;
}
efi_status_t efi_get_next_variable_name(size_t *name_size, char16_t *name, efi_guid_t *vendor) { return EFI_NOT_FOUND; }
// Unlike the internal function, this one tells the caller that nothing was stored.
efi_status_t efi_set_variable(const char16_t *name, const efi_guid_t *vendor, u32 attributes, size_t data_size,
                              const void *data) {
  return EFI_UNSUPPORTED;
}
efi_status_t efi_query_variable_info(u32 attributes, u64 *maximum_storage, u64 *remaining_storage, u64 *maximum_size) {
  return EFI_UNSUPPORTED;
}

}  // namespace tarn
