// The memory that a device tree reserves.
#include <algorithm>
#include <string_view>
#include <type_traits>

#include <libfdt.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr u64 kPage = 4096;

void reserve(lmb *lmb, u64 address, u64 size, lmb_flags flags) {
  if (lmb_reserve_flags(lmb, address, size, flags) >= 0) return;
  printf("ERROR: reserving fdt memory region failed ");
  printf("(addr=%llx size=%llx flags=%x)\n", address, size, uint(flags));
  // A range that overlaps another is rejected as a whole, but its free parts must be reserved all the same.
  lmb_reserve_rest(lmb, address, size, flags);
}

// Visits only nodes that must stay unmapped, or only others. Returns whether any were left out.
template <class Visit>
bool visit_nodes(const void *fdt_blob, lmb_flags flags, Visit visit) {
  bool others = false;
  int parent = fdt_subnode_offset(fdt_blob, 0, "reserved-memory");
  if (parent < 0) return false;
  for (int node = fdt_first_subnode(fdt_blob, parent); node >= 0; node = fdt_next_subnode(fdt_blob, node)) {
    if (must_stay_unmapped(fdt_blob, node) != (flags == LMB_NOMAP)) {
      others = true;
      continue;
    }
    if (!fdtdec_get_is_enabled(fdt_blob, node)) continue;
    for (int i = 0;; i++) {  // a region may have several ranges
      fdt_size_t size;
      fdt_addr_t start = fdtdec_get_addr_size_auto_parent(fdt_blob, parent, node, "reg", i, &size, true);
      if (start == FDT_ADDR_T_NONE) break;
      if (flags == LMB_NOMAP && size) {  // whole pages are unmapped
        size = align_up(size + start % kPage, kPage);
        start = align_down(start, kPage);
      }
      visit(start, size, flags);
    }
  }
  return others;
}

template <class Visit>
void visit_reservations(const void *fdt_blob, Visit visit) {
  if (fdt_check_header(fdt_blob)) return;

  // Memory that must not be mapped comes first, to take precedence over other reservations of the same range.
  const bool others = visit_nodes(fdt_blob, LMB_NOMAP, visit);
  int count = fdt_num_mem_rsv(fdt_blob);
  for (int i = 0; i < count; i++) {
    uint64_t address, size;
    if (!fdt_get_mem_rsv(fdt_blob, i, &address, &size)) visit(address, size, LMB_NONE);
  }
  if (others) (void)visit_nodes(fdt_blob, LMB_NONE, visit);
}

}  // namespace

bool must_stay_unmapped(const void *fdt_blob, int node) {
  return fdtdec_get_bool(fdt_blob, node, "no-map") ||
         std::string_view{fdt_get_name(fdt_blob, node, nullptr)}.starts_with("optee");
}

void plan_dram_map(std::span<const u8> shared) {
  struct lmb lmb;
  lmb_init(&lmb);
  // The loader's own memory stays mapped, whatever the tree says: its block at the top of memory and, as long as the
  // early devices are in use, the early heap that holds them and the loaded image with their drivers. The empty list
  // has room for all of it.
  auto keep = [&lmb](phys_addr_t start, phys_size_t size) {
    const phys_addr_t first = align_down(start, kPage);
    (void)lmb_reserve(&lmb, first, align_up(start + size, kPage) - first);
  };
  const phys_size_t own = loader_room(gd->mon_len);
  keep(gd->ram_top - own, own);
  keep(kTextBase, gd->mon_len);
  keep(kEarlyHeapEnd - kEarlyHeapLength, kEarlyHeapLength);
  boot_fdt_add_mem_rsv_regions(&lmb, gd->fdt_blob);
  const phys_addr_t readable = align_down(ulong(shared.data()), kPage);
  // Keeps the shared memory mapped. Does nothing if it isn't reserved.
  (void)lmb_free(&lmb, readable, align_up(ulong(shared.data()) + shared.size(), kPage) - readable);

  mm_region *piece = mem_map;
  while (piece->phys < gd->ram_base) ++piece;
  std::fill_n(piece, kDramPieces, mm_region{});
  phys_addr_t start = gd->ram_base;
  const phys_addr_t ram_end = start + gd->ram_size;
  auto map_up_to = [&](phys_addr_t end) {
    if (start < end) *piece++ = {start, start, end - start, kNormalMemory};
  };
  static_assert(kDramPieces > std::extent_v<decltype(lmb.reserved_regions)>);
  for (const lmb_property &taken : lmb_entries(lmb.reserved)) {
    if (taken.flags != LMB_NOMAP) continue;
    map_up_to(std::min(taken.base, ram_end));
    start = std::max(start, taken.base + taken.size);
  }
  map_up_to(ram_end);
}

void boot_fdt_add_mem_rsv_regions(lmb *lmb, const void *fdt_blob) {
  visit_reservations(fdt_blob, [lmb](u64 address, u64 size, lmb_flags flags) { reserve(lmb, address, size, flags); });
}

void fdt_reserve_rest(lmb *lmb, const void *fdt_blob) {
  visit_reservations(fdt_blob, [lmb](u64 address, u64 size, lmb_flags) { lmb_reserve_rest(lmb, address, size); });
}

void fdt_free_regions(lmb *lmb, const void *fdt_blob) {
  visit_reservations(fdt_blob, [lmb](u64 address, u64 size, lmb_flags) { (void)lmb_free(lmb, address, size); });
}

}  // namespace tarn
