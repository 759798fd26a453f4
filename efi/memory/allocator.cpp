// Allocates pages and pool blocks, for applications and for data that they receive. A pool block consists of whole
// pages, which start with a header.
#include <algorithm>
#include <bit>
#include <cstring>

#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "efi/memory/memory.h"
#include "efi/memory/memory_map.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

struct efi_pool_allocation {
  u64 num_pages;
  u64 checksum;  // 0 once it is free
  alignas(64) char data[];
};
static_assert(offsetof(efi_pool_allocation, data) == 64);

u64 checksum(const efi_pool_allocation *block) {
  constexpr u64 kMark = 0x9e3779b97f4a7c15;
  u64 sum = block->num_pages ^ std::rotl(reinterpret_cast<u64>(block), 32) ^ kMark;
  return sum ? sum : 1;
}

efi_pool_allocation *header_of(void *buffer) {
  return reinterpret_cast<efi_pool_allocation *>(static_cast<char *>(buffer) - offsetof(efi_pool_allocation, data));
}

// Memory that the firmware keeps when an operating system runs is allocated in units of the largest page size. So it
// never shares a page with the system's memory, whichever page size the system uses.
u64 granularity(int memory_type) { return efi_outlives_loader(memory_type) ? kLargestPage : EFI_PAGE_SIZE; }

// Returns 0 if there is no suitable memory. Memory above the loader is only used if there is no other, because devices
// can't access it.
u64 choose_place(int type, u64 length, u64 alignment, u64 wanted) {
  const u64 limit = type == EFI_ALLOCATE_MAX_ADDRESS ? wanted : UINT64_MAX;
  const u64 low = efi_find_free_memory(length, alignment, std::min<u64>(limit, gd->ram_top));
  return low ? low : efi_find_free_memory(length, alignment, limit);
}

}  // namespace

efi_status_t efi_allocate_pages(int type, int memory_type, size_t pages, u64 *memory) {
  constexpr int kFirstPrivateType = 0x70000000;
  if ((memory_type >= EFI_PERSISTENT_MEMORY_TYPE && memory_type < kFirstPrivateType) || !memory)
    return EFI_INVALID_PARAMETER;
  if (pages >> (64 - EFI_PAGE_SHIFT)) return EFI_OUT_OF_RESOURCES;
  if (type < EFI_ALLOCATE_ANY_PAGES || type > EFI_ALLOCATE_ADDRESS) return EFI_INVALID_PARAMETER;
  if (type == EFI_ALLOCATE_ADDRESS && (*memory % EFI_PAGE_SIZE || !efi_check_allocated(*memory, false)))
    return EFI_NOT_FOUND;
  u64 address = *memory;  // a caller that chooses the address gets exactly the pages that it asks for
  const u64 asked = pages;
  if (type != EFI_ALLOCATE_ADDRESS) {
    const u64 alignment = granularity(memory_type);
    pages = align_up(pages, alignment / EFI_PAGE_SIZE);
    address = choose_place(type, pages << EFI_PAGE_SHIFT, alignment, *memory);
  }
  if (!address || pages << EFI_PAGE_SHIFT > memory_at(address)) return EFI_OUT_OF_RESOURCES;
  if (efi_add_memory_map_pg(address, pages, memory_type, true) != EFI_SUCCESS) return EFI_OUT_OF_RESOURCES;
  efi_mark_filling(address + (asked << EFI_PAGE_SHIFT), pages - asked, memory_type);
  *memory = address;
  return EFI_SUCCESS;
}

efi_status_t efi_free_pages(u64 memory, size_t pages) {
  if (!efi_check_allocated(memory, true)) return EFI_NOT_FOUND;
  if (!memory || memory % EFI_PAGE_SIZE || !pages) {
    printf("%s: illegal free 0x%llx, 0x%zx\n", __func__, static_cast<unsigned long long>(memory), pages);
    return EFI_INVALID_PARAMETER;
  }
  pages += efi_filling_at(memory + (pages << EFI_PAGE_SHIFT));
  return efi_add_memory_map_pg(memory, pages, EFI_CONVENTIONAL_MEMORY, false) ? EFI_NOT_FOUND : EFI_SUCCESS;
}

efi_status_t efi_allocate_pool(int pool_type, size_t size, void **buffer) {
  if (!buffer) return EFI_INVALID_PARAMETER;
  *buffer = nullptr;
  size_t whole_size;
  if (__builtin_add_overflow(size, offsetof(efi_pool_allocation, data), &whole_size)) return EFI_OUT_OF_RESOURCES;
  u64 address = 0, pages = efi_size_in_pages(whole_size);
  if (efi_status_t status = efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, pool_type, pages, &address)) return status;
  auto *block = reinterpret_cast<efi_pool_allocation *>(address);
  block->num_pages = pages;
  block->checksum = checksum(block);
  *buffer = block->data;
  return EFI_SUCCESS;
}

efi_status_t efi_free_pool(void *buffer) {
  if (!buffer) return EFI_INVALID_PARAMETER;
  if (!efi_check_allocated(reinterpret_cast<u64>(buffer), true)) return EFI_NOT_FOUND;
  efi_pool_allocation *block = header_of(buffer);
  if (reinterpret_cast<u64>(block) % EFI_PAGE_SIZE || block->checksum != checksum(block)) {
    printf("%s: illegal free 0x%p\n", __func__, buffer);
    return EFI_INVALID_PARAMETER;
  }
  block->checksum = 0;
  return efi_free_pages(reinterpret_cast<u64>(block), block->num_pages);
}

void *efi_alloc(size_t size) {
  void *buffer;
  if (efi_allocate_pool(EFI_BOOT_SERVICES_DATA, size, &buffer) != EFI_SUCCESS) {
    log_err(LOGC_EFI, "out of memory\n");
    return nullptr;
  }
  if (buffer) memset(buffer, 0, size);
  return buffer;
}

void *efi_alloc_aligned_pages(u64 length, int memory_type, size_t alignment) {
  if (!std::has_single_bit(alignment)) return nullptr;
  const u64 unit = granularity(memory_type), asked = efi_size_in_pages(length);
  u64 pages = align_up(asked, unit / EFI_PAGE_SIZE);
  u64 extra = alignment <= unit ? 0 : alignment / EFI_PAGE_SIZE - 1;
  u64 address = 0;
  if (efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, memory_type, pages + extra, &address) != EFI_SUCCESS) return nullptr;
  u64 aligned = align_up(address, alignment), end = address + (pages + extra) * EFI_PAGE_SIZE;
  u64 aligned_end = aligned + pages * EFI_PAGE_SIZE;
  if (aligned > address) efi_free_pages(address, (aligned - address) / EFI_PAGE_SIZE);
  if (end > aligned_end) efi_free_pages(aligned_end, (end - aligned_end) / EFI_PAGE_SIZE);
  efi_mark_filling(aligned + asked * EFI_PAGE_SIZE, pages - asked, memory_type);
  return reinterpret_cast<void *>(aligned);
}

}  // namespace tarn
