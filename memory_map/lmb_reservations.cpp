// Preparing a list of memory blocks: the board's RAM, less everything that is known to be in use.
#include <algorithm>

#include "arch/global_data.h"
#include "common/events/event.h"
#include "devicetree/fdt_support.h"
#include "memory_map/lmb.h"

namespace tarn {
namespace {

void reserve_common(lmb *lmb, const void *fdt_blob) {
  arch_lmb_reserve(lmb);
  board_lmb_reserve(lmb);
  if (fdt_blob) boot_fdt_add_mem_rsv_regions(lmb, fdt_blob);
  event_memory_claimed claim{lmb};
  (void)event_notify(EVT_MEMORY_CLAIMED, &claim, sizeof claim);  // listeners can't refuse it
}

}  // namespace

void board_lmb_reserve(lmb *lmb) {}

lmb_property part_in_ram(phys_addr_t base, phys_size_t size) {
  const phys_addr_t end = std::min(base + std::min(size, ~base), gd->ram_base + gd->ram_size);
  base = std::max(base, gd->ram_base);
  return {base, base < end ? end - base : 0, LMB_NONE};
}

void lmb_init_and_reserve(lmb *lmb, const bd_info *bd, const void *fdt_blob) {
  lmb_init(lmb);
  (void)lmb_add(lmb, bd->bi_dram[0].start, bd->bi_dram[0].size);  // can't fail on an empty list
  reserve_common(lmb, fdt_blob);
}

void lmb_init_and_reserve_range(lmb *lmb, phys_addr_t base, phys_size_t size, const void *fdt_blob) {
  lmb_init(lmb);
  const lmb_property ram = part_in_ram(base, size);  // a user's range may extend beyond it
  (void)lmb_add(lmb, ram.base, ram.size);            // can't fail on an empty list
  reserve_common(lmb, fdt_blob);
}

}  // namespace tarn
