// Logical memory blocks: sorted lists of RAM and of reserved ranges.
#include "memory_map/lmb.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "arch/global_data.h"
#include "common/text/format.h"

namespace tarn {
namespace {

// Sizes come from images and trees: a range that would wrap around ends with the address space.
bool wraps(phys_addr_t base, phys_size_t size) { return size && size - 1 > ~base; }
phys_addr_t last_byte(phys_addr_t base, phys_size_t size) {
  return wraps(base, size) ? ~phys_addr_t{} : base + size - 1;
}
phys_addr_t last_byte(const lmb_property &range) { return last_byte(range.base, range.size); }

bool overlap(const lmb_property &range, phys_addr_t base, phys_size_t size) {
  return base <= last_byte(range) && range.base <= last_byte(base, size);
}

bool holds(const lmb_property &range, phys_addr_t base, phys_size_t size) {
  return range.base <= base && last_byte(base, size) <= last_byte(range);
}

lmb_property *find_overlap(const lmb_region &region, phys_addr_t base, phys_size_t size) {
  for (lmb_property &range : lmb_entries(region)) {
    if (overlap(range, base, size)) return &range;
  }
  return nullptr;
}

void remove_entry(lmb_region &region, lmb_property *entry) {
  std::copy(entry + 1, region.region + region.cnt, entry);
  region.cnt--;
}

long add_range(lmb_region &region, phys_addr_t base, phys_size_t size, lmb_flags flags) {
  if (size == 0) return 0;
  if (wraps(base, size)) return -1;
  if (const lmb_property *taken = find_overlap(region, base, size)) {
    return holds(*taken, base, size) && taken->flags == flags ? 0 : -1;
  }

  lmb_property *end = region.region + region.cnt;
  for (lmb_property &range : lmb_entries(region)) {
    bool below = base + size == range.base, above = range.base + range.size == base;
    if (range.flags != flags || (!below && !above)) continue;
    if (below) range.base = base;
    range.size += size;
    lmb_property *next = &range + 1;
    if (next == end || next->flags != flags || range.base + range.size != next->base) return 1;
    range.size += next->size;
    remove_entry(region, next);
    return 2;
  }

  if (region.cnt == region.max) return -1;
  lmb_property *place = std::find_if(region.region, end, [&](const lmb_property &range) { return range.base > base; });
  std::copy_backward(place, end, end + 1);
  *place = {base, size, flags};
  region.cnt++;
  return 0;
}

// The highest free address for a block in one range of RAM, 0 if there is none.
phys_addr_t find_place(const lmb &lmb, const lmb_property &ram, phys_size_t size, ulong align, phys_addr_t max_addr) {
  if (ram.size < size || (max_addr && ram.base >= max_addr)) return 0;
  phys_addr_t end = ram.base + ram.size;
  if (max_addr) end = std::min(max_addr, end ? end : ~phys_addr_t{0});
  if (end - ram.base < size) return 0;
  phys_addr_t place = align_down(end - size, align);
  while (place && place >= ram.base) {
    const lmb_property *taken = find_overlap(lmb.reserved, place, size);
    if (!taken) return place;
    if (taken->base < size) return 0;
    place = align_down(taken->base - size, align);
  }
  return 0;
}

void dump_region(const lmb_region &region, const char *name) {
  printf(" %s.cnt = 0x%lx / max = 0x%lx\n", name, region.cnt, region.max);
  int index = 0;
  for (const lmb_property &range : lmb_entries(region)) {
    printf(" %s[%d]\t[0x%llx-0x%llx], 0x%08llx bytes flags: %x\n", name, index++, range.base, last_byte(range),
           range.size, uint(range.flags));
  }
}

}  // namespace

void lmb_init(lmb *lmb) {
  lmb->memory = {0, std::size(lmb->memory_regions), lmb->memory_regions};
  lmb->reserved = {0, std::size(lmb->reserved_regions), lmb->reserved_regions};
}

void lmb_enlarge(lmb *lmb, std::span<lmb_property> room) {
  std::ranges::copy(lmb_entries(lmb->reserved), room.begin());
  lmb->reserved = {lmb->reserved.cnt, room.size(), room.data()};
}

long lmb_add(lmb *lmb, phys_addr_t base, phys_size_t size) { return add_range(lmb->memory, base, size, LMB_NONE); }

long lmb_reserve(lmb *lmb, phys_addr_t base, phys_size_t size) { return lmb_reserve_flags(lmb, base, size, LMB_NONE); }

long lmb_reserve_flags(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags) {
  return add_range(lmb->reserved, base, size, flags);
}

void lmb_reserve_rest(lmb *lmb, phys_addr_t base, phys_size_t size, lmb_flags flags) {
  const phys_addr_t end = wraps(base, size) ? ~phys_addr_t{} : base + size;
  for (lmb_property gap; (gap = lmb_next_gap(lmb, base, end)).size; base = gap.base + gap.size)
    (void)lmb_reserve_flags(lmb, gap.base, gap.size, flags);  // fails only if the list is full
}

long lmb_free(lmb *lmb, phys_addr_t base, phys_size_t size) {
  if (size == 0) return 0;
  lmb_region &reserved = lmb->reserved;
  lmb_property *entry = find_overlap(reserved, base, size);
  if (!entry || !holds(*entry, base, size)) return -1;

  phys_size_t below = base - entry->base, above = entry->size - below - size;
  if (!below && !above) {
    remove_entry(reserved, entry);
  } else if (!below) {
    entry->base += size;
    entry->size = above;
  } else {
    // Check first: if the list is full, the part above would silently lose its reservation.
    if (above && reserved.cnt == reserved.max) return -1;
    entry->size = below;
    return add_range(reserved, base + size, above, entry->flags);
  }
  return 0;
}

phys_addr_t lmb_alloc(lmb *lmb, phys_size_t size, ulong align) { return lmb_alloc_base(lmb, size, align, 0); }

phys_addr_t lmb_try_alloc(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr) {
  std::span ram = lmb_entries(lmb->memory);
  for (auto range = ram.rbegin(); size && range != ram.rend(); ++range) {
    phys_addr_t place = find_place(*lmb, *range, size, align, max_addr);
    if (place && lmb_reserve(lmb, place, size) >= 0) return place;
  }
  return 0;
}

phys_addr_t lmb_alloc_base(lmb *lmb, phys_size_t size, ulong align, phys_addr_t max_addr) {
  phys_addr_t place = lmb_try_alloc(lmb, size, align, max_addr);
  if (place) return place;
  printf("ERROR: Failed to allocate 0x%lx bytes below 0x%lx.\n", ulong(size), ulong(max_addr));
  lmb_report_full(lmb);
  return 0;
}

void lmb_report_full(const lmb *lmb) {
  const lmb_region &reserved = lmb->reserved;
  if (reserved.cnt == reserved.max) printf("The list of reserved memory regions is full (%lu entries)\n", reserved.cnt);
}

phys_addr_t lmb_alloc_addr(lmb *lmb, phys_addr_t base, phys_size_t size) {
  const lmb_property *ram = find_overlap(lmb->memory, base, size);
  if (!ram || !holds(*ram, base, size)) return 0;
  return lmb_reserve(lmb, base, size) < 0 ? 0 : base;
}

lmb_property lmb_next_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end) {
  for (const lmb_property &taken : lmb_entries(lmb->reserved)) {
    if (last_byte(taken) < start) continue;
    if (taken.base > start) {
      end = std::min(end, taken.base);
      break;
    }
    if (last_byte(taken) >= end) return {};
    start = last_byte(taken) + 1;
  }
  return start < end ? lmb_property{start, end - start, LMB_NONE} : lmb_property{};
}

lmb_property lmb_largest_gap(const lmb *lmb, phys_addr_t start, phys_addr_t end) {
  lmb_property largest{};
  for (lmb_property gap; (gap = lmb_next_gap(lmb, start, end)).size; start = gap.base + gap.size)
    if (gap.size > largest.size) largest = gap;
  return largest;
}

phys_addr_t lmb_place_in_largest_gap(const lmb *lmb, phys_size_t size, ulong align) {
  const lmb_property gap = lmb_largest_gap(lmb, gd->ram_base, gd->ram_base + gd->ram_size);
  const phys_addr_t place = gap.size < size ? 0 : align_down(gap.base + gap.size - size, align);
  return place < gap.base ? 0 : place;
}

phys_size_t lmb_get_free_size(const lmb *lmb, phys_addr_t addr) {
  const lmb_property *ram = find_overlap(lmb->memory, addr, 1);
  if (!ram) return 0;
  phys_size_t to_end = last_byte(*ram) - addr + 1;
  for (const lmb_property &taken : lmb_entries(lmb->reserved)) {
    if (addr < taken.base) return std::min(taken.base - addr, to_end);
    if (addr <= last_byte(taken)) return 0;
  }
  return to_end;
}

phys_size_t lmb_room_before_reserved(const lmb *lmb, phys_addr_t addr) {
  phys_size_t room = ~addr;
  for (const lmb_property &taken : lmb_entries(lmb->reserved))
    room = std::min(room, room_before(addr, taken.base, taken.size));
  return room;
}

HeldMemory::HeldMemory(lmb *lmb, phys_addr_t base, phys_size_t size) : lmb_{lmb} {
  for (lmb_property &piece : pieces_) {
    const lmb_property gap = lmb_next_gap(lmb, base, base + size);
    if (!gap.size || lmb_reserve(lmb, gap.base, gap.size) < 0) return;
    piece = gap;
  }
}

HeldMemory::~HeldMemory() {
  for (const lmb_property &piece : pieces_) (void)lmb_free(lmb_, piece.base, piece.size);  // fails if the list is full
}

void lmb_dump_all_force(const lmb *lmb) {
  printf("lmb_dump_all:\n");
  dump_region(lmb->memory, "memory");
  dump_region(lmb->reserved, "reserved");
}

void lmb_dump_all(const lmb *lmb) {}

void arch_lmb_reserve_generic(lmb *lmb, ulong sp, ulong end, ulong align) {
  const auto &bank = gd->bd->bi_dram[0];
  ulong start = sp - align;
  if (!bank.size || start < bank.start || start > last_byte(bank.start, bank.size)) return;
  ulong last = std::min<ulong>(last_byte(bank.start, bank.size), end - 1);
  if (last >= start) (void)lmb_reserve(lmb, start, last - start + 1);  // can't fail: it is the first one in the list
}

}  // namespace tarn
