// The run-time services and their journey: boot time, the operating system's physical and then its virtual addresses.
#pragma once

#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"

namespace tarn {

extern efi_system_table systab;
extern efi_runtime_services efi_runtime_services_table;

// These four are for code in the run-time section, too.
void efi_update_table_header_crc32(efi_table_hdr *header);
void efi_memcpy_runtime(void *destination, const void *source, size_t size);
u32 efi_crc32_runtime(const void *data, size_t size);  // as crc32(0, data, size)
// Moves a pointer to the operating system's addresses; for notifications of virtual-address-change events.
[[nodiscard]] efi_status_t efi_convert_pointer(size_t debug_disposition, void **address);

// Called by ExitBootServices: the services that need the loader's drivers end.
void efi_runtime_detach();
[[nodiscard]] efi_status_t efi_init_runtime_supported();

}  // namespace tarn
