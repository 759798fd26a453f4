// What the allocator asks of the map.
#pragma once

#include "efi/api/memory.h"
#include "lib/types.h"

namespace tarn {

// An operating system may have pages of this size, and maps what stays with the firmware by whole ones.
constexpr u64 kLargestPage = 64 * KiB;
constexpr bool efi_outlives_loader(int type) {
  return type == EFI_RESERVED_MEMORY_TYPE || type == EFI_RUNTIME_SERVICES_CODE || type == EFI_RUNTIME_SERVICES_DATA ||
         type == EFI_ACPI_MEMORY_NVS;
}

// The highest free place that ends at or below `max_addr` and that nobody holds, for a length of whole alignments; 0
// when there is none.
u64 efi_find_free_memory(u64 length, u64 alignment, u64 max_addr);
// Pages behind a block that fill its last large page, and how many of them begin at an address.
void efi_mark_filling(u64 address, u64 pages, int memory_type);
u64 efi_filling_at(u64 address);
// Whether the address belongs to known memory that is in use, or to free memory.
[[nodiscard]] bool efi_check_allocated(u64 address, bool must_be_allocated);

}  // namespace tarn
