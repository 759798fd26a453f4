// The run-time services. They are first called at boot time, then by the operating system: at physical and finally at
// virtual addresses.
#pragma once

#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"

namespace tarn {

extern efi_system_table systab;
extern efi_runtime_services efi_runtime_services_table;

// These four can also be called from the run-time section.
void efi_update_table_header_crc32(efi_table_hdr *header);
void efi_memcpy_runtime(void *destination, const void *source, size_t size);
u32 efi_crc32_runtime(const void *data, size_t size);  // the same as crc32(0, data, size)
// Converts a pointer to the operating system's virtual address. For the notification functions of
// virtual-address-change events.
[[nodiscard]] efi_status_t efi_convert_pointer(size_t debug_disposition, void **address);

// Called by ExitBootServices: replaces the services that need the loader's drivers.
void efi_runtime_detach();
[[nodiscard]] efi_status_t efi_init_runtime_supported();

}  // namespace tarn
