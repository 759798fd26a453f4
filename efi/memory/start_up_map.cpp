// The first entries of the memory map: the board's RAM, the loader in it, and in the loader what stays for good.
#include "arch/global_data.h"
#include "efi/memory/memory.h"
#include "efi/memory/memory_map.h"
#include "efi/runtime/section.h"
#include "efi/setup/setup.h"
#include "memory_map/ram.h"

namespace tarn {

int efi_memory_init() {
  // The first entries always find room in the heap.
  // An operating system gets all RAM, also where the loader itself must not be. There others may have settled.
  (void)efi_add_memory_map(gd->ram_base, gd->ram_size, EFI_CONVENTIONAL_MEMORY);
  efi_carve_out_dt_rsv(gd->fdt_blob);

  u64 loader = align_down(loader_bottom(), EFI_PAGE_SIZE);
  (void)efi_add_memory_map(loader, gd->ram_top - loader, EFI_BOOT_SERVICES_CODE);

  // Operating systems learn from the graphics protocol where the picture is, and draw there.
  const u64 pictures = align_down(gd->video_bottom, kLargestPage);
  (void)efi_add_memory_map(pictures, align_up(gd->video_top, kLargestPage) - pictures, EFI_RESERVED_MEMORY_TYPE);

  u64 start = align_down(reinterpret_cast<u64>(__efi_runtime_start), kLargestPage);
  u64 end = align_up(reinterpret_cast<u64>(__efi_runtime_stop), kLargestPage);
  (void)efi_add_memory_map(start, end - start, EFI_RUNTIME_SERVICES_CODE);
  return 0;
}

}  // namespace tarn
