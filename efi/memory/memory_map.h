// The functions of the memory map that the allocator uses.
#pragma once

#include "efi/api/memory.h"
#include "lib/types.h"

namespace tarn {

// The largest page size that operating systems use. They map memory in whole pages, so a page of this size must not
// contain both their memory and memory that the firmware keeps.
constexpr u64 kLargestPage = 64 * KiB;
constexpr bool efi_outlives_loader(int type) {
  return type == EFI_RESERVED_MEMORY_TYPE || type == EFI_RUNTIME_SERVICES_CODE || type == EFI_RUNTIME_SERVICES_DATA ||
         type == EFI_ACPI_MEMORY_NVS;
}

// Finds the highest free block that ends at or below `max_addr` and isn't held (see held_pages.h). `length` must be a
// multiple of `alignment`. Returns 0 if there is none.
u64 efi_find_free_memory(u64 length, u64 alignment, u64 max_addr);
// efi_mark_filling() marks the pages that pad a block to whole large pages. efi_filling_at() returns how many such
// pages begin at an address.
void efi_mark_filling(u64 address, u64 pages, int memory_type);
u64 efi_filling_at(u64 address);
// Returns whether the map has allocated memory at this address. If `must_be_allocated` is false, returns whether it has
// free memory there.
[[nodiscard]] bool efi_check_allocated(u64 address, bool must_be_allocated);

}  // namespace tarn
