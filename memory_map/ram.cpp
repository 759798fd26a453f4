// Which memory can be used, and which part of it the program takes for itself.
#include "memory_map/ram.h"

#include <algorithm>
#include <span>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "devicetree/fdt_support.h"
#include "memory_map/lmb.h"

namespace tarn {

constexpr phys_addr_t kHighestUsable = 0xffffffff;
constexpr phys_size_t kRelocationRoom = 40 * MiB;  // heap, device tree, stacks, beside the image
constexpr phys_size_t kBlock = 2 * MiB;            // has memory attributes of its own

int dram_init_banksize() {
  gd->bd->bi_dram[0] = {gd->ram_base, gd->ram_size};
  return 0;
}

phys_size_t get_effective_memsize() { return gd->ram_size; }

// Regions that must not even be mapped: a speculative access would disturb their owner.
static bool must_stay_unmapped(const lmb &lmb, phys_addr_t start, phys_size_t size) {
  std::span reserved{lmb.reserved.region, lmb.reserved.cnt};
  return std::ranges::any_of(reserved, [&](const lmb_property &region) {
    return region.flags & LMB_NOMAP && start < region.base + region.size && region.base < start + size;
  });
}

bool dram_make_usable(phys_addr_t start, phys_size_t size) {
  if (start < gd->ram_base || start >= kTextBase) return true;
  phys_addr_t end = start + std::min<phys_size_t>(size, kTextBase - start), block = align_down(start, kBlock);
  while (block < end && mmu_is_mapped(block)) block += kBlock;
  if (block >= end) return true;

  struct lmb lmb;
  lmb_init(&lmb);
  boot_fdt_add_mem_rsv_regions(&lmb, gd->fdt_blob);
  bool all = true;
  for (; block < end; block += kBlock)
    if (must_stay_unmapped(lmb, block, kBlock)) all = false;
    else mmu_map_dram(block, kBlock);
  return all;
}

bool address_exists(phys_addr_t start, phys_size_t size) {
  if (!size) return true;
  phys_addr_t last = start + size - 1;
  if (last < start || !dram_make_usable(start, size)) return false;
  // More than there is may be mapped.
  if (last >= gd->ram_base && last - gd->ram_base >= gd->ram_size) return false;
  for (phys_addr_t block = align_down(start, kBlock); mmu_is_mapped(block); block += kBlock)
    if (last - block < kBlock) return true;
  return false;
}

// The two regions of registers. What else is mapped below the DRAM is on-chip RAM and memory-mapped flash.
static bool is_peripheral(phys_addr_t address) {
  constexpr phys_size_t kRegion = 256 * MiB;
  return address / kRegion == 0x10000000 / kRegion || address / kRegion == 0x40000000 / kRegion;
}

bool memory_exists(phys_addr_t start, phys_size_t size) { return !is_peripheral(start) && address_exists(start, size); }

phys_size_t free_ram_at(phys_addr_t start) {
  struct lmb lmb;
  lmb_init_and_reserve(&lmb, gd->bd, gd->fdt_blob);
  return lmb_get_free_size(&lmb, start);
}

bool ram_is_free(phys_addr_t start, phys_size_t size) {
  return size <= free_ram_at(start) && dram_make_usable(start, size);
}

// Finds a free block below every reserved region; the program moves to its end and places its data below itself.
phys_addr_t board_get_usable_ram_top(phys_size_t total_size) {
  if (!total_size) return gd->ram_top;

  phys_addr_t end = gd->ram_base + gd->ram_size;
  gd->ram_top = end < kHighestUsable ? end : kHighestUsable;

  struct lmb lmb;
  lmb_init(&lmb);
  (void)lmb_add(&lmb, kTextBase, gd->ram_top - kTextBase);  // what lies below is not mapped
  boot_fdt_add_mem_rsv_regions(&lmb, gd->fdt_blob);
  phys_size_t size = align_up(total_size + kRelocationRoom, kBlock);
  phys_addr_t block = lmb_alloc(&lmb, size, kBlock);
  if (!block) block = gd->ram_top - size;

  if (!(gd->flags & GD_FLG_RELOC)) mmu_set_region_dcache_behaviour(block, size, DCACHE_WRITEBACK);
  return block + size;
}

}  // namespace tarn
