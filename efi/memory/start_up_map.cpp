// The first entries of the memory map: the board's RAM, the loader in it, and in the loader what stays for good.
#include "arch/global_data.h"
#include "efi/memory/memory.h"
#include "efi/runtime/section.h"

namespace tarn {

int efi_memory_init() {
  efi_add_memory_map(gd->ram_base, gd->ram_top - gd->ram_base, EFI_CONVENTIONAL_MEMORY);

  constexpr u64 kStackRoom = 16 * MiB;
  u64 loader = align_down(gd->start_addr_sp - kStackRoom, EFI_PAGE_SIZE);
  efi_add_memory_map(loader, gd->ram_top - loader, EFI_BOOT_SERVICES_CODE);

  // An operating system with large pages can only map whole ones.
  constexpr u64 kLargestPage = 64 * KiB;
  u64 start = align_down(reinterpret_cast<u64>(__efi_runtime_start), kLargestPage);
  u64 end = align_up(reinterpret_cast<u64>(__efi_runtime_stop), kLargestPage);
  efi_add_memory_map(start, end - start, EFI_RUNTIME_SERVICES_CODE);
  return 0;
}

}  // namespace tarn
