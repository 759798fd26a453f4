// Which memory can be used, and which part of it the loader takes for itself.
#include "memory_map/ram.h"

#include <algorithm>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "memory_map/lmb.h"
#include "memory_map/mapped_flash.h"

namespace tarn {

constexpr phys_addr_t kHighestUsable = 0xffffffff;
// On-chip RAM is below the registers.
constexpr phys_addr_t kRegisters = 0x10000000, kFlashWindow = 0x60000000, kExternalBus = 0x70000000;

int dram_init_banksize() {
  gd->bd->bi_dram[0] = {gd->ram_base, gd->ram_size};
  return 0;
}

phys_size_t get_effective_memsize() { return gd->ram_size; }

phys_size_t mapped_at(phys_addr_t start) {
  if (start >= kFlashWindow && start < kExternalBus) return mapped_flash_at(start);  // without flash nothing answers
  for (const mm_region *region = mem_map; region->size; region++)
    if (start - region->phys < region->size) return region->phys + region->size - start;
  return 0;
}

phys_size_t memory_at(phys_addr_t start) { return start < gd->ram_base ? mapped_flash_at(start) : mapped_at(start); }

static phys_size_t data_memory_at(phys_addr_t start) {
  return start >= kRegisters && start < kFlashWindow ? 0 : mapped_at(start);
}

phys_size_t writable_memory_at(phys_addr_t start) {
  if (mapped_flash_at(start)) return 0;
  struct lmb used;
  lmb_init_and_reserve(&used, gd->bd, nullptr);
  fdt_free_regions(&used, gd->fdt_blob);  // UEFI has added the device tree's reservations, but they may be written
  lmb_reserve_rest(&used, loader_bottom(), gd->ram_top - loader_bottom());
  (void)lmb_free(&used, gd->video_bottom, gd->video_top - gd->video_bottom);  // the frame buffer may be written
  return std::min(data_memory_at(start), lmb_room_before_reserved(&used, start));
}

phys_size_t free_ram_at(phys_addr_t start) {
  struct lmb lmb;
  lmb_init_and_reserve(&lmb, gd->bd, gd->fdt_blob);
  return lmb_get_free_size(&lmb, start);
}

bool check_range(phys_addr_t start, phys_size_t size, phys_size_t there, const char *kind) {
  if (size <= there) return true;
  printf("There is no %s at 0x%llx\n", kind, start + there);
  return false;
}

bool check_memory(phys_addr_t start, phys_size_t size) { return check_range(start, size, data_memory_at(start)); }

bool check_target(phys_addr_t start, phys_size_t size) {
  return check_memory(start, size) && check_range(start, size, writable_memory_at(start), "free memory");
}

// Finds the highest free block; the loader moves to its end and places its data below itself.
phys_addr_t board_get_usable_ram_top(phys_size_t total_size) {
  if (!total_size) return gd->ram_top;

  phys_addr_t end = gd->ram_base + gd->ram_size;
  gd->ram_top = end < kHighestUsable ? end : kHighestUsable;

  struct lmb lmb;
  lmb_init(&lmb);
  (void)lmb_add(&lmb, kTextBase, gd->ram_top - kTextBase);  // the memory below is not mapped yet
  boot_fdt_add_mem_rsv_regions(&lmb, gd->fdt_blob);
  phys_size_t size = loader_room(total_size);
  phys_addr_t block = lmb_alloc(&lmb, size, kLoaderBlock);
  if (!block) block = gd->ram_top - size;

  if (!(gd->flags & GD_FLG_RELOC)) mmu_set_region_dcache_behaviour(block, size, DCACHE_WRITEBACK);
  return block + size;
}

}  // namespace tarn
