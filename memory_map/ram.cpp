// Which memory can be used, and which part of it the program takes for itself.
#include "memory_map/ram.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "devicetree/fdt_support.h"
#include "memory_map/lmb.h"
#include "memory_map/mapped_flash.h"

namespace tarn {

constexpr phys_addr_t kHighestUsable = 0xffffffff;

int dram_init_banksize() {
  gd->bd->bi_dram[0] = {gd->ram_base, gd->ram_size};
  return 0;
}

phys_size_t get_effective_memsize() { return gd->ram_size; }

bool address_exists(phys_addr_t start, phys_size_t size) {
  if (!size) return true;
  const phys_addr_t last = start + size - 1;
  // The translation tables begin anew far above.
  if (last < start || (last >= gd->ram_base && last - gd->ram_base >= gd->ram_size)) return false;
  const bool in_flash_window = start >= kFlashWindows && start < gd->ram_base;
  return mmu_is_mapped(start, size) && (!in_flash_window || is_in_mapped_flash(start, size));
}

bool memory_exists(phys_addr_t start, phys_size_t size) {
  constexpr phys_addr_t kEndOfOnChipRam = 0x10000000;  // then there are registers
  return (start < kEndOfOnChipRam || start >= kFlashWindows) && address_exists(start, size);
}

phys_size_t free_ram_at(phys_addr_t start) {
  struct lmb lmb;
  lmb_init_and_reserve(&lmb, gd->bd, gd->fdt_blob);
  return lmb_get_free_size(&lmb, start);
}

bool ram_is_free(phys_addr_t start, phys_size_t size) { return size <= free_ram_at(start); }

// Finds a free block below every reserved region; the program moves to its end and places its data below itself.
phys_addr_t board_get_usable_ram_top(phys_size_t total_size) {
  if (!total_size) return gd->ram_top;

  phys_addr_t end = gd->ram_base + gd->ram_size;
  gd->ram_top = end < kHighestUsable ? end : kHighestUsable;

  struct lmb lmb;
  lmb_init(&lmb);
  (void)lmb_add(&lmb, kTextBase, gd->ram_top - kTextBase);  // what lies below is not mapped yet
  boot_fdt_add_mem_rsv_regions(&lmb, gd->fdt_blob);
  phys_size_t size = loader_room(total_size);
  phys_addr_t block = lmb_alloc(&lmb, size, kLoaderBlock);
  if (!block) block = gd->ram_top - size;

  if (!(gd->flags & GD_FLG_RELOC)) mmu_set_region_dcache_behaviour(block, size, DCACHE_WRITEBACK);
  return block + size;
}

}  // namespace tarn
