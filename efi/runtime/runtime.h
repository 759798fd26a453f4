// The run-time services table and its journey: boot time, the operating system's physical and then virtual addresses.
#pragma once

#include "efi/api/runtime_services.h"
#include "efi/api/system_table.h"

namespace tarn {

extern efi_system_table systab;
extern efi_runtime_services efi_runtime_services_table;

void efi_update_table_header_crc32(efi_table_hdr *header);
void efi_memcpy_runtime(void *destination, const void *source, size_t size);
// Usable in the run-time section; answers as crc32(0, ...) does.
u32 efi_crc32_runtime(const void *data, size_t size);
// Moves a pointer of the run-time section to the operating system's addresses; for virtual-address-change events.
efi_status_t efi_convert_pointer(size_t debug_disposition, void **address);

void efi_runtime_detach();
efi_status_t efi_init_runtime_supported();

}  // namespace tarn
