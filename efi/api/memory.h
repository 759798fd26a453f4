// Kinds of memory and the descriptors of the memory map.
#pragma once

#include "lib/types.h"

namespace tarn {

// Names the kinds of memory, the ways to choose an address for an allocation, and the record that
// describes one run of pages in the memory map. The values are counted from 0 and shared with
// applications, so the order must not change.
enum efi_memory_type : int {
  EFI_RESERVED_MEMORY_TYPE,
  EFI_LOADER_CODE,
  EFI_LOADER_DATA,
  EFI_BOOT_SERVICES_CODE,
  EFI_BOOT_SERVICES_DATA,
  EFI_RUNTIME_SERVICES_CODE,
  EFI_RUNTIME_SERVICES_DATA,
  EFI_CONVENTIONAL_MEMORY,
  EFI_UNUSABLE_MEMORY,
  EFI_ACPI_RECLAIM_MEMORY,
  EFI_ACPI_MEMORY_NVS,
  EFI_MMAP_IO,
  EFI_MMAP_IO_PORT,
  EFI_PAL_CODE,
  EFI_PERSISTENT_MEMORY_TYPE,
  EFI_UNACCEPTED_MEMORY_TYPE,
  EFI_MAX_MEMORY_TYPE,
};

enum efi_allocate_type : int { EFI_ALLOCATE_ANY_PAGES, EFI_ALLOCATE_MAX_ADDRESS, EFI_ALLOCATE_ADDRESS };

constexpr u64 EFI_PAGE_SIZE = 4096;
constexpr int EFI_PAGE_SHIFT = 12;
// Rounds up without adding to size first, which could overflow near the top of the range: 4097
// gives 1 + 1 = 2, 4096 gives 1 and 0 gives 0.
constexpr u64 efi_size_in_pages(u64 size) { return (size >> EFI_PAGE_SHIFT) + (size % EFI_PAGE_SIZE != 0); }

constexpr u64 EFI_MEMORY_WB = 0x8;
constexpr u64 EFI_MEMORY_RUNTIME = 1ull << 63;

struct efi_mem_desc {
  u32 type;
  u32 reserved;
  u64 physical_start, virtual_start;
  u64 num_pages;
  u64 attribute;
};
static_assert(sizeof(efi_mem_desc) == 40);
constexpr u32 EFI_MEMORY_DESCRIPTOR_VERSION = 1;

}  // namespace tarn
