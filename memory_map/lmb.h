// Logical memory blocks: which RAM may receive a kernel, a file or a device tree, and which is taken. Every user fills
// a list of its own.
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

// Sorted by base; ranges never overlap, and touching ranges with equal flags are one.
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

// What of a range is RAM; nothing has the size 0.
lmb_property part_in_ram(phys_addr_t base, phys_size_t size);

inline std::span<lmb_property> lmb_entries(const lmb_region &region) { return {region.region, region.cnt}; }

void lmb_init(lmb *lmb);
void lmb_enlarge(lmb *lmb, std::span<lmb_property> room);  // for reservations; the list goes on there
constexpr size_t kManyRegions = 128;                       // as the tree of a system may reserve
struct LargeLmb : lmb {
  LargeLmb() {
    lmb_init(this);
    lmb_enlarge(this, many_regions);
  }
  lmb_property many_regions[kManyRegions];
};
void lmb_init_and_reserve(lmb *lmb, const bd_info *bd, const void *fdt_blob);
void lmb_init_and_reserve_range(lmb *lmb, phys_addr_t base, phys_size_t size, const void *fdt_blob);

// What a device tree wants to be left alone.
void boot_fdt_add_mem_rsv_regions(lmb *lmb, const void *fdt_blob);
void fdt_reserve_rest(lmb *lmb, const void *fdt_blob);  // without a word about what somebody has already
void fdt_free_regions(lmb *lmb, const void *fdt_blob);  // the opposite, for who may write there

// Of a node of "/reserved-memory". The secure OS shares its memory with nobody, whether the tree says so or not.
bool must_stay_unmapped(const void *fdt_blob, int node);

// Negative on failure; a positive result tells how many neighbours were merged.
[[nodiscard]] long lmb_add(lmb *lmb, phys_addr_t base, phys_size_t size);
[[nodiscard]] long lmb_reserve(lmb *lmb, phys_addr_t base, phys_size_t size);
[[nodiscard]] long lmb_reserve_flags(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags);
// What is still free of a range; the rest stays with whoever has it.
void lmb_reserve_rest(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags = LMB_NONE);
[[nodiscard]] long lmb_free(lmb *lmb, phys_addr_t base, phys_size_t size);

// Address 0 means failure.
phys_addr_t lmb_alloc(lmb *lmb, phys_size_t size, ulong align);
phys_addr_t lmb_alloc_base(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr);
phys_addr_t lmb_try_alloc(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr);  // fails without a message
void lmb_report_full(const lmb *lmb);  // says so when no range can be added, whatever memory is free
// Also within one reservation, whosever it is: see writable_memory_at.
phys_addr_t lmb_alloc_addr(lmb *lmb, phys_addr_t base, phys_size_t size);
// The first part of a range that nobody has reserved, with the size 0 when there is none.
lmb_property lmb_next_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end);
lmb_property lmb_largest_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end);
// The highest place in that of all RAM, which isn't reserved yet; 0 when it is too small.
phys_addr_t lmb_place_in_largest_gap(const lmb *lmb, phys_size_t size, ulong align);
phys_size_t lmb_get_free_size(const lmb *lmb, phys_addr_t addr);
// How far it is from an address to a range, or to the first one that is reserved: 0 within it.
constexpr phys_size_t room_before(phys_addr_t addr, phys_addr_t base, phys_size_t size) {
  if (size && addr < base) return base - addr;
  return addr - base < size ? 0 : ~addr;
}
phys_size_t lmb_room_before_reserved(const lmb *lmb, phys_addr_t addr);
// Whether nobody has reserved any of it, wherever it lies.
inline bool lmb_is_free(const lmb *lmb, phys_addr_t base, phys_size_t size) {
  return lmb_next_gap(lmb, base, base + size).size == size;
}

// Keeps a range from being given to others for a while. What somebody has of it already stays theirs.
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
