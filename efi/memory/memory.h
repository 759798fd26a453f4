// The UEFI memory map, and the allocator that takes its pages from it.
#pragma once

#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

// Changes whenever the map changes. ExitBootServices only accepts the latest value.
extern size_t efi_memory_map_key;

[[nodiscard]] int efi_memory_init();
[[nodiscard]] efi_status_t efi_add_memory_map(u64 start, u64 size, int memory_type);
// For memory that a device tree reserves. Run-time services in it keep their type: an operating system that doesn't
// find them in the map would crash when it calls them.
[[nodiscard]] efi_status_t efi_reserve_memory(u64 start, u64 size, int memory_type);
[[nodiscard]] efi_status_t efi_add_memory_map_pg(u64 start, u64 pages, int memory_type, bool overlap_only_ram);

[[nodiscard]] efi_status_t efi_allocate_pages(int type, int memory_type, size_t pages, u64 *memory);
efi_status_t efi_free_pages(u64 memory, size_t pages);
[[nodiscard]] efi_status_t efi_allocate_pool(int pool_type, size_t size, void **buffer);
efi_status_t efi_free_pool(void *buffer);
[[nodiscard]] efi_status_t efi_get_memory_map(size_t *size, efi_mem_desc *map, size_t *key, size_t *descriptor_size,
                                              u32 *version);
// A copy of the map in pool memory.
[[nodiscard]] efi_status_t efi_get_memory_map_alloc(size_t *size, efi_mem_desc **map);

void *efi_alloc(size_t size);  // zeroed pool memory that applications may free, or null
void *efi_alloc_aligned_pages(u64 length, int memory_type, size_t alignment);

}  // namespace tarn
