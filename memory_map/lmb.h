// Logical memory blocks: which RAM can be used for a kernel, a file or a device tree, and which is reserved. Every user
// builds its own list.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct bd_info;

enum lmb_flags : u32 {
  LMB_NONE = 0,
  LMB_NOMAP = 4,  // the operating system must not map the range either
};

struct lmb_property {
  phys_addr_t base;
  phys_size_t size;
  lmb_flags flags;
};

// Sorted by base; ranges never overlap, and adjacent ranges with equal flags are merged.
struct lmb_region {
  ulong cnt;
  ulong max;
  lmb_property *region;
};

// The regions point into the record itself: never copy it.
struct lmb {
  lmb_region memory;
  lmb_region reserved;
  lmb_property memory_regions[2];
  lmb_property reserved_regions[32];
};

// The part of a range that is RAM; its size is 0 if there is none.
lmb_property part_in_ram(phys_addr_t base, phys_size_t size);

inline std::span<lmb_property> lmb_entries(const lmb_region &region) { return {region.region, region.cnt}; }

void lmb_init(lmb *lmb);
void lmb_enlarge(lmb *lmb, std::span<lmb_property> room);  // moves the list of reservations to a larger array
constexpr size_t kManyRegions = 128;                       // enough for the reservations of an operating system
struct LargeLmb : lmb {
  LargeLmb() {
    lmb_init(this);
    lmb_enlarge(this, many_regions);
  }
  lmb_property many_regions[kManyRegions];
};
void lmb_init_and_reserve(lmb *lmb, const bd_info *bd, const void *fdt_blob);
void lmb_init_and_reserve_range(lmb *lmb, phys_addr_t base, phys_size_t size, const void *fdt_blob);

// The memory that a device tree reserves.
void boot_fdt_add_mem_rsv_regions(lmb *lmb, const void *fdt_blob);
void fdt_reserve_rest(lmb *lmb, const void *fdt_blob);  // without a message about memory that is already reserved
void fdt_free_regions(lmb *lmb, const void *fdt_blob);  // the opposite, for callers that may write there

// For a node of "/reserved-memory". The secure OS's memory is never mapped, whether the tree says so or not.
bool must_stay_unmapped(const void *fdt_blob, int node);

// Negative on failure; a positive result tells how many neighbours were merged.
[[nodiscard]] long lmb_add(lmb *lmb, phys_addr_t base, phys_size_t size);
[[nodiscard]] long lmb_reserve(lmb *lmb, phys_addr_t base, phys_size_t size);
[[nodiscard]] long lmb_reserve_flags(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags);
// Reserves the parts of a range that are still free.
void lmb_reserve_rest(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags = LMB_NONE);
[[nodiscard]] long lmb_free(lmb *lmb, phys_addr_t base, phys_size_t size);

// Address 0 means failure.
phys_addr_t lmb_alloc(lmb *lmb, phys_size_t size, ulong align);
phys_addr_t lmb_alloc_base(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr);
phys_addr_t lmb_try_alloc(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr);  // fails without a message
void lmb_report_full(const lmb *lmb);  // prints a message if the list of reservations is full
// Also succeeds within an existing reservation, so check writable_memory_at() first.
phys_addr_t lmb_alloc_addr(lmb *lmb, phys_addr_t base, phys_size_t size);
// The first unreserved part of a range; its size is 0 if there is none.
lmb_property lmb_next_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end);
lmb_property lmb_largest_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end);
// The highest address for a block in the largest gap of all RAM, without reserving it; 0 if the gap is too small.
phys_addr_t lmb_place_in_largest_gap(const lmb *lmb, phys_size_t size, ulong align);
phys_size_t lmb_get_free_size(const lmb *lmb, phys_addr_t addr);
// These return the distance from an address up to a range (the given one, or the next reserved one), and 0 inside it.
// If there is no such range after the address, they return the distance to the end of the address space.
constexpr phys_size_t room_before(phys_addr_t addr, phys_addr_t base, phys_size_t size) {
  if (size && addr < base) return base - addr;
  return addr - base < size ? 0 : ~addr;
}
phys_size_t lmb_room_before_reserved(const lmb *lmb, phys_addr_t addr);
// Whether the whole range is unreserved, be it RAM or not.
inline bool lmb_is_free(const lmb *lmb, phys_addr_t base, phys_size_t size) {
  return lmb_next_gap(lmb, base, base + size).size == size;
}

// Reserves the free parts of a range for as long as this object exists.
class HeldMemory {
 public:
  HeldMemory(lmb *lmb, phys_addr_t base, phys_size_t size);
  ~HeldMemory();
  HeldMemory(const HeldMemory &) = delete;

 private:
  lmb *lmb_;
  lmb_property pieces_[8]{};
};

void lmb_dump_all_force(const lmb *lmb);
void lmb_dump_all(const lmb *lmb);

void arch_lmb_reserve(lmb *lmb);
void arch_lmb_reserve_generic(lmb *lmb, ulong sp, ulong end, ulong align);
void board_lmb_reserve(lmb *lmb);

}  // namespace tarn
