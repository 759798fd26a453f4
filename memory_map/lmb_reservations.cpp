// Preparing a list of memory blocks: the board's RAM, less everything that is known to be in use.
#include "arch/global_data.h"
#include "devicetree/fdt_support.h"
#include "efi/efi_loader.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

constexpr int kPageShift = 12;

void reserve_uefi_memory(lmb *lmb) {
  u64 size = 0;
  efi_mem_desc *map = nullptr;
  if (efi_get_memory_map_alloc(&size, &map)) return;
  for (const efi_mem_desc &entry : std::span{map, size / sizeof *map}) {
    if (entry.type == EFI_CONVENTIONAL_MEMORY) continue;
    lmb_reserve_flags(lmb, entry.physical_start, entry.num_pages << kPageShift,
                      entry.type == EFI_RESERVED_MEMORY_TYPE ? LMB_NOMAP : LMB_NONE);
  }
  efi_free_pool(map);
}

void reserve_common(lmb *lmb, const void *fdt_blob) {
  arch_lmb_reserve(lmb);
  board_lmb_reserve(lmb);
  if (fdt_blob) boot_fdt_add_mem_rsv_regions(lmb, fdt_blob);
  reserve_uefi_memory(lmb);
}

}  // namespace

void board_lmb_reserve(lmb *lmb) {}

void lmb_init_and_reserve(lmb *lmb, const bd_info *bd, const void *fdt_blob) {
  lmb_init(lmb);
  lmb_add(lmb, bd->bi_dram[0].start, bd->bi_dram[0].size);
  reserve_common(lmb, fdt_blob);
}

void lmb_init_and_reserve_range(lmb *lmb, phys_addr_t base, phys_size_t size, const void *fdt_blob) {
  lmb_init(lmb);
  lmb_add(lmb, base, size);
  reserve_common(lmb, fdt_blob);
}

}  // namespace tarn
