// The first entries of the memory map: the board's RAM, the loader in it, and those parts of the loader that are kept
// permanently.
#include "arch/global_data.h"
#include "efi/memory/memory.h"
#include "efi/memory/memory_map.h"
#include "efi/runtime/section.h"
#include "efi/setup/setup.h"
#include "memory_map/ram.h"

namespace tarn {

int efi_memory_init() {
  // Errors are ignored, because there always is enough heap for the first entries.
  // An operating system gets all RAM, including memory that the loader itself must not use, except for what the control
  // device tree reserves.
  (void)efi_add_memory_map(gd->ram_base, gd->ram_size, EFI_CONVENTIONAL_MEMORY);
  efi_carve_out_dt_rsv(gd->fdt_blob);

  u64 loader = align_down(loader_bottom(), EFI_PAGE_SIZE);
  (void)efi_add_memory_map(loader, gd->ram_top - loader, EFI_BOOT_SERVICES_CODE);

  // The frame buffer stays reserved, because operating systems get its address from the graphics protocol and draw
  // there.
  const u64 pictures = align_down(gd->video_bottom, kLargestPage);
  (void)efi_add_memory_map(pictures, align_up(gd->video_top, kLargestPage) - pictures, EFI_RESERVED_MEMORY_TYPE);

  u64 start = align_down(reinterpret_cast<u64>(__efi_runtime_start), kLargestPage);
  u64 end = align_up(reinterpret_cast<u64>(__efi_runtime_stop), kLargestPage);
  (void)efi_add_memory_map(start, end - start, EFI_RUNTIME_SERVICES_CODE);
  return 0;
}

}  // namespace tarn
