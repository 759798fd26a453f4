// The memory that a device tree wants to be left alone.
#include <algorithm>
#include <span>

#include <libfdt.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

void reserve(lmb *lmb, u64 address, u64 size, lmb_flags flags) {
  if (lmb_reserve_flags(lmb, address, size, flags) >= 0) return;
  printf("ERROR: reserving fdt memory region failed ");
  printf("(addr=%llx size=%llx flags=%x)\n", address, size, uint(flags));
}

// Calls `visit(region, no_map)` for each node of "/reserved-memory".
template <class Visit>
void for_each_reserved_region(const void *fdt_blob, Visit visit) {
  int parent = fdt_subnode_offset(fdt_blob, 0, "reserved-memory");
  if (parent < 0) return;
  for (int node = fdt_first_subnode(fdt_blob, parent); node >= 0; node = fdt_next_subnode(fdt_blob, node)) {
    fdt_resource region;
    if (!fdtdec_get_is_enabled(fdt_blob, node) || fdt_get_resource(fdt_blob, node, "reg", 0, &region)) continue;
    visit(region, fdtdec_get_bool(fdt_blob, node, "no-map"));
  }
}

// Cuts a range out of the pieces of DRAM. A piece that vanishes stays, with the size 0.
void leave_unmapped(std::span<mm_region> pieces, phys_addr_t start, phys_addr_t end) {
  size_t used = size_t(std::ranges::count(pieces, kNormalMemory, &mm_region::attrs));
  for (mm_region &piece : pieces.first(used)) {
    const phys_addr_t piece_end = piece.phys + piece.size;
    if (start >= piece_end || end <= piece.phys) continue;
    if (end < piece_end) {
      if (used == pieces.size()) {
        printf("ERROR: too many reserved regions, %llx stays accessible\n", start);
        return;
      }
      pieces[used++] = {end, end, piece_end - end, piece.attrs};
    }
    piece.size = start > piece.phys ? start - piece.phys : 0;
  }
}

}  // namespace

void plan_dram_map() {
  constexpr phys_size_t kPage = 4096;
  mm_region *first = mem_map;
  while (first->phys < gd->ram_base) ++first;
  std::span pieces{first, kDramPieces};
  std::ranges::fill(pieces, mm_region{});
  pieces[0] = {gd->ram_base, gd->ram_base, gd->ram_size, kNormalMemory};
  for_each_reserved_region(gd->fdt_blob, [pieces](const fdt_resource &region, bool no_map) {
    if (no_map) leave_unmapped(pieces, align_down(region.start, kPage), align_up(region.end + 1, kPage));
  });
}

void boot_fdt_add_mem_rsv_regions(lmb *lmb, const void *fdt_blob) {
  if (fdt_check_header(fdt_blob)) return;

  int count = fdt_num_mem_rsv(fdt_blob);
  for (int i = 0; i < count; i++) {
    uint64_t address, size;
    if (!fdt_get_mem_rsv(fdt_blob, i, &address, &size)) reserve(lmb, address, size, LMB_NONE);
  }

  for_each_reserved_region(fdt_blob, [lmb](const fdt_resource &region, bool no_map) {
    reserve(lmb, region.start, region.end - region.start + 1, no_map ? LMB_NOMAP : LMB_NONE);
  });
}

}  // namespace tarn
