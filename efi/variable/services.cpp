// The variable services for applications, and the versions that replace them when an operating system runs.
#include <algorithm>

#include "efi/core/bracket.h"
#include "efi/runtime/runtime.h"
#include "efi/runtime/section.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/file.h"
#include "efi/variable/store.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Works in both directions: other bits are removed when attributes are read, and refused when they
// are set.
constexpr u32 kShown = 0x7f;  // the standard's attributes

// Reads the store in memory directly. Unlike efi_get_variable_int, it doesn't call
// efi_var_catch_up, because the boot services needed for reading a file are gone by then.
EFI_RUNTIME_CODE efi_status_t efi_get_variable_runtime(const char16_t *name, const efi_guid_t *vendor, u32 *attributes,
                                                       size_t *data_size, void *data) {
  efi_status_t status = efi_get_variable_mem(name, vendor, attributes, data_size, data, nullptr);
  // Applied whatever the status is, because the attributes are also filled in when the buffer is
  // too small.
  if (attributes) *attributes &= kShown;
  return status;
}

EFI_RUNTIME_CODE efi_status_t efi_get_next_variable_name_runtime(size_t *name_size, char16_t *name,
                                                                 efi_guid_t *vendor) {
  return efi_get_next_variable_name_mem(name_size, name, vendor);
}

// Refuses every change before looking at the arguments, so the variables stay as they were when
// the operating system took over.
EFI_RUNTIME_CODE efi_status_t efi_set_variable_runtime(const char16_t *, const efi_guid_t *, u32, size_t,
                                                       const void *) {
  return EFI_UNSUPPORTED;
}

EFI_RUNTIME_CODE efi_status_t efi_query_variable_info_runtime(u32, u64 *, u64 *, u64 *) { return EFI_UNSUPPORTED; }

}  // namespace

efi_status_t efi_get_variable(const char16_t *name, const efi_guid_t *vendor, u32 *attributes, size_t *data_size,
                              void *data) {
  EfiEntry entry;
  efi_status_t status = efi_get_variable_int(name, vendor, attributes, data_size, data, nullptr);
  if (attributes) *attributes &= kShown;
  return status;
}

efi_status_t efi_get_next_variable_name(size_t *name_size, char16_t *name, efi_guid_t *vendor) {
  EfiEntry entry;
  return efi_get_next_variable_name_int(name_size, name, vendor);
}

efi_status_t efi_set_variable(const char16_t *name, const efi_guid_t *vendor, u32 attributes, size_t data_size,
                              const void *data) {
  // Declared first, so that it is destroyed last, on the early return too.
  EfiEntry entry;
  if (attributes & ~kShown) return EFI_INVALID_PARAMETER;
  // The last argument makes the checks for read-only and signed variables apply, and limits the
  // variable to the part of the store below EFI_VAR_BUF_SIZE.
  return efi_set_variable_int(name, vendor, attributes, data_size, data, true);
}

efi_status_t efi_query_variable_info(u32 attributes, u64 *maximum_storage, u64 *remaining_storage, u64 *maximum_size) {
  EfiEntry entry;
  // The internal function writes through all three pointers without checking them.
  if (!maximum_storage || !remaining_storage || !maximum_size) return EFI_INVALID_PARAMETER;
  return efi_query_variable_info_int(attributes, maximum_storage, remaining_storage, maximum_size);
}

// The order is fixed: the file's variables are inserted into the store, so it must exist first,
// and the state of secure boot is set up once they are there. The first error ends the sequence.
efi_status_t efi_init_variables() {
  if (efi_status_t status = efi_var_mem_init(); status != EFI_SUCCESS) return status;
  std::ranges::fill(efi_auth_deletion_times, 0);
  if (efi_status_t status = efi_var_from_file(); status != EFI_SUCCESS) return status;
  return efi_init_secure_state();
}

void efi_variables_boot_exit_notify() {
  efi_runtime_services &services = efi_runtime_services_table;
  services.get_variable = efi_get_variable_runtime;
  services.get_next_variable_name = efi_get_next_variable_name_runtime;
  services.set_variable = efi_set_variable_runtime;
  services.query_variable_info = efi_query_variable_info_runtime;
  // The header's checksum covers the function pointers, so it must be computed again after the
  // last of them has changed.
  efi_update_table_header_crc32(&services.hdr);
}

}  // namespace tarn
