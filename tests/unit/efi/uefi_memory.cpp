/*
 * Lends the UEFI allocator one buffer of 1024 pages, shared by all tests; the constructor resets
 * and fills it, and the destructor checks through the memory map that all pages are free again.
 */
#include "uefi_memory.h"

#include <algorithm>

#include "efi/core/event.h"

namespace tarn {

std::span<u8> UefiMemory::memory() {
  static void *const pages = aligned_alloc(64 * KiB, kPages * EFI_PAGE_SIZE);
  return {static_cast<u8 *>(pages), kPages * EFI_PAGE_SIZE};
}

UefiMemory::UefiMemory() {
  forget_everything();  // tests with other fixtures leave events behind
  std::ranges::fill(memory(), kPattern);
}

UefiMemory::~UefiMemory() {
  auto left = map();
  EXPECT_TRUE(left.size() == 1 && left[0].type == EFI_CONVENTIONAL_MEMORY && left[0].num_pages == kPages)
      << "memory wasn't freed";
}

void UefiMemory::forget_everything() {
  INIT_LIST_HEAD(&efi_events);
  (void)efi_add_memory_map(start(), memory().size(), EFI_CONVENTIONAL_MEMORY);
}

std::vector<efi_mem_desc> UefiMemory::map() {
  // With no room, the first call just tells the size that the second one needs.
  size_t size = 0;
  (void)efi_get_memory_map(&size, nullptr, nullptr, nullptr, nullptr);
  std::vector<efi_mem_desc> result(size / sizeof(efi_mem_desc));
  EXPECT_EQ(efi_get_memory_map(&size, result.data(), nullptr, nullptr, nullptr), EFI_SUCCESS);
  return result;
}

}  // namespace tarn
