// UEFI variables. They can still be read while an operating system runs, by the store's code in the run-time section.
#pragma once

#include "efi/api/runtime_services.h"

namespace tarn {

// Only the firmware can change such a variable. Applications don't see this attribute.
constexpr u32 EFI_VARIABLE_READ_ONLY = 0x80000000;
// Non-volatile, and accessible both at boot time and to an operating system.
constexpr u32 kLastingVariable =
    EFI_VARIABLE_NON_VOLATILE | EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS;

// Initialises the store, reads the variables from the EFI system partition, and determines the secure boot mode.
[[nodiscard]] efi_status_t efi_init_variables();
// Called by ExitBootServices: replaces the services in the run-time services table by versions that work without the
// loader.
void efi_variables_boot_exit_notify();

[[nodiscard]] efi_status_t efi_get_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 *attributes,
                                                size_t *data_size, void *data, u64 *timep);
[[nodiscard]] efi_status_t efi_get_next_variable_name_int(size_t *name_size, char16_t *name, efi_guid_t *vendor);
// If `ro_check` is false, the firmware writes a variable of its own: this may be read-only, and may use the space that
// is reserved for such variables.
[[nodiscard]] efi_status_t efi_set_variable_int(const char16_t *name, const efi_guid_t *vendor, u32 attributes,
                                                size_t data_size, const void *data, bool ro_check);
// Whether a variable can have these attributes.
[[nodiscard]] efi_status_t efi_check_variable_attributes(u32 attributes);
[[nodiscard]] efi_status_t efi_query_variable_info_int(u32 attributes, u64 *maximum_storage, u64 *remaining_storage,
                                                       u64 *maximum_size);
// Returns a copy on the heap, or null if there is no such variable or memory runs out.
void *efi_get_var(const char16_t *name, const efi_guid_t *vendor, size_t *size);

// The services, as applications call them at boot time.
[[nodiscard]] efi_status_t efi_get_variable(const char16_t *name, const efi_guid_t *vendor, u32 *attributes,
                                            size_t *data_size, void *data);
[[nodiscard]] efi_status_t efi_get_next_variable_name(size_t *name_size, char16_t *name, efi_guid_t *vendor);
[[nodiscard]] efi_status_t efi_set_variable(const char16_t *name, const efi_guid_t *vendor, u32 attributes,
                                            size_t data_size, const void *data);
[[nodiscard]] efi_status_t efi_query_variable_info(u32 attributes, u64 *maximum_storage, u64 *remaining_storage,
                                                   u64 *maximum_size);

}  // namespace tarn
