// Translation tables, the MMU, and control of the caches.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/panic/panic.h"
#include "system_registers.h"

extern "C" {
void __asm_dcache_all(tarn::u64 invalidate_only);
void __asm_invalidate_tlb_all();
void __asm_dcache_disable();
void __asm_switch_ttbr(tarn::ulong table);
}

namespace tarn {
namespace {

constexpr u64 kEntryMask = 3, kBlock = 1, kTable = 3, kPage = 3;
constexpr u64 kAccessFlag = 0x400;
constexpr u64 kHardwareDirty = 0x8000000000480;  // access flag; read-only until the hardware marks the page dirty
constexpr u64 kAddressMask = 0x0000fffffffff000;
constexpr u64 kAttributeIndex = 0x1c;
constexpr u64 kMemoryTypes = 0x000000ff440c0400;
constexpr u64 kTableSize = 4096;
constexpr u64 kEntries = kTableSize / sizeof(u64);
constexpr int kLastLevel = 3;

constexpr int level_shift(int level) { return 12 + 9 * (kLastLevel - level); }
constexpr u64 level_size(int level) { return u64{1} << level_shift(level); }
constexpr u64 entry_index(u64 address, int level) { return address >> level_shift(level) & (kEntries - 1); }

struct AddressSpace {
  uint output_size_code, virtual_bits;
  int start_level() const { return virtual_bits <= 38 ? 1 : 0; }
};

AddressSpace address_space() {
  u64 highest = 0;
  for (const mm_region *region = mem_map; region->size || region->attrs; region++)
    if (region->virt + region->size > highest) highest = region->virt + region->size;
  if (highest > u64{1} << 44) return {5, 48};
  if (highest > u64{1} << 42) return {4, 44};
  if (highest > u64{1} << 40) return {3, 42};
  if (highest > u64{1} << 36) return {2, 40};
  if (highest > u64{1} << 32) return {1, 36};
  return {0, 32};
}

bool runs_with_el1_registers() { return current_el() == 1 || (current_el() == 2 && READ_SYSREG(hcr_el2) >> 34 & 1); }

u64 translation_control() {
  AddressSpace space = address_space();
  u64 value = (64 - space.virtual_bits) | 0x3500 | 0x80800000;
  if (runs_with_el1_registers())
    return value | u64{space.output_size_code} << 32 | (gd->arch.has_hafdbs ? 0x18000000000 : 0);
  return value | u64{space.output_size_code} << 16 | (gd->arch.has_hafdbs ? 0x600000 : 0);
}

u64 *create_table() {
  ulong table = gd->arch.tlb_fillptr;
  ulong end = gd->arch.tlb_addr + gd->arch.tlb_size;
  if (table + kTableSize > end)
    panic("Insufficient RAM for page table: 0x%lx > 0x%lx. Please increase the size in get_page_table_size()",
          table + kTableSize - gd->arch.tlb_addr, gd->arch.tlb_size);
  gd->arch.tlb_fillptr = table + kTableSize;
  memset(reinterpret_cast<void *>(table), 0, kTableSize);
  return reinterpret_cast<u64 *>(table);
}

u64 *table_in(u64 entry) { return reinterpret_cast<u64 *>(entry & kAddressMask); }

bool maps_whole_entry(u64 virt, u64 size, int level) {
  return level >= int(gd->arch.first_block_level) && size >= level_size(level) && !(virt & (level_size(level) - 1));
}

void map_range(u64 virt, u64 phys, u64 size, int level, u64 *table, u64 attributes) {
  while (size) {
    u64 &entry = table[entry_index(virt, level)];
    u64 done;
    if (maps_whole_entry(virt, size, level)) {
      entry = phys | attributes | (level == kLastLevel ? kPage : kBlock);
      done = level_size(level);
    } else {
      if (!(entry & kEntryMask)) entry = ulong(create_table()) | kTable;
      done = level_size(level) - (virt & (level_size(level) - 1));
      if (done > size) done = size;
      map_range(virt, phys, done, level + 1, table_in(entry), attributes);
    }
    virt += done;
    phys += done;
    size -= done;
  }
}

// The number of tables that map_range would allocate for a range.
int count_tables(u64 virt, u64 size, int level) {
  int count = 0;
  while (size) {
    u64 done = level_size(level);
    if (!maps_whole_entry(virt, size, level)) {
      done -= virt & (level_size(level) - 1);
      if (done > size) done = size;
      count += 1 + count_tables(virt, done, level + 1);
    }
    virt += done;
    size -= done;
  }
  return count;
}

void setup_pgtables() {
  if (!gd->arch.tlb_fillptr || !gd->arch.tlb_addr) panic("Page table pointer not setup.");
  u64 *root = create_table();
  if (!gd->arch.first_block_level) gd->arch.first_block_level = 1;
  int start_level = address_space().start_level();
  u64 flags = gd->arch.has_hafdbs ? kHardwareDirty : kAccessFlag;
  for (const mm_region *region = mem_map; region->size || region->attrs; region++)
    map_range(region->virt, region->phys, region->size, start_level, root, region->attrs | flags);
}

// Builds two identical sets of tables: the second one is used while the first is being changed.
void setup_all_pgtables() {
  ulong address = gd->arch.tlb_addr, size = gd->arch.tlb_size;
  gd->arch.tlb_fillptr = address;
  setup_pgtables();

  gd->arch.tlb_addr = gd->arch.tlb_fillptr;
  gd->arch.tlb_size = address + size - gd->arch.tlb_fillptr;
  setup_pgtables();
  gd->arch.tlb_emerg = gd->arch.tlb_addr;

  gd->arch.tlb_addr = address;
  gd->arch.tlb_size = size;
}

void mmu_setup() {
  if (!gd->arch.tlb_fillptr) setup_all_pgtables();
  data_barrier();
  WRITE_LEVEL(ttbr0, gd->arch.tlb_addr);
  WRITE_LEVEL(tcr, translation_control());
  WRITE_LEVEL(mair, kMemoryTypes);
  instruction_barrier();
  WRITE_LEVEL(sctlr, READ_LEVEL(sctlr) | SCTLR_M);
  instruction_barrier();
}

// Returns the descriptor for an address at `level`, null if the table walk ends before that level.
u64 *find_entry(ulong root, u64 address, int level) {
  u64 *table = reinterpret_cast<u64 *>(root);
  for (int current = address_space().start_level();; current++) {
    u64 *entry = &table[entry_index(address, current)];
    if (current == level) return entry;
    if ((*entry & kEntryMask) != kTable) return nullptr;
    table = table_in(*entry);
  }
}

// Maps the memory of a block with entries of the next level, so that a part of it can be changed.
void split_block(u64 *entry, int level) {
  u64 *table = create_table();
  u64 descriptor = *entry & ~kEntryMask;
  for (u64 i = 0; i < kEntries; i++)
    table[i] = (descriptor + i * level_size(level + 1)) | (level + 1 == kLastLevel ? kPage : kBlock);
  *entry = ulong(table) | kTable;
}

// Returns the number of bytes changed, 0 if the caller has to continue at the next level.
u64 set_one_region(u64 start, u64 size, u64 attribute_index, int level) {
  u64 *entry = find_entry(gd->arch.tlb_addr, start, level);
  if (!entry) panic("no memory is mapped at %llx", start);
  bool is_table = level < kLastLevel && (*entry & kEntryMask) == kTable;
  if (!is_table && maps_whole_entry(start, size, level)) {
    *entry = (*entry & ~kAttributeIndex) | attribute_index;
    return level_size(level);
  }
  if ((*entry & kEntryMask) == kBlock) split_block(entry, level);
  if ((*entry & kEntryMask) != kTable) panic("PTE %p (%llx) for addr=%llx should be a table", entry, *entry, start);
  return 0;
}

// Whether a region is mapped completely, and a condition holds for all its descriptors, blocks as well as pages.
template <class Condition>
bool all_entries(u64 start, u64 size, Condition holds) {
  for (u64 address = start, end = start + size; address < end;) {
    int level = address_space().start_level();
    u64 *entry = find_entry(gd->arch.tlb_addr, address, level);
    while (level < kLastLevel && (*entry & kEntryMask) == kTable)
      entry = find_entry(gd->arch.tlb_addr, address, ++level);
    if (!(*entry & kEntryMask) || !holds(*entry)) return false;
    address = align_down(address, level_size(level)) + level_size(level);
  }
  return true;
}

}  // namespace

uint current_el() {
  u64 level;
  asm("mrs %0, CurrentEL" : "=r"(level));
  return level >> 2 & 3;
}

u64 get_page_table_size() {
  gd->arch.has_hafdbs = (READ_SYSREG(id_aa64mmfr1_el1) & 0xf) == 2;
  gd->arch.first_block_level = gd->arch.has_hafdbs ? 2 : 1;
  int start_level = address_space().start_level(), count = 0;
  for (const mm_region *region = mem_map; region->size || region->attrs; region++)
    count += count_tables(region->virt, region->size, start_level);
  return 4 * kTableSize + count * 2 * kTableSize;
}

void mmu_set_region_dcache_behaviour(phys_addr_t start, size_t size, dcache_option option) {
  if (!gd->arch.tlb_emerg) panic("Emergency page table not setup.");
  // Attributes can only be set for whole pages.
  u64 address = align_down(start, kTableSize), left = align_up(start + size, kTableSize) - address;
  const u64 wanted = option & kAttributeIndex;
  if (all_entries(address, left, [wanted](u64 entry) { return (entry & kAttributeIndex) == wanted; })) return;
  const bool uncached =
      all_entries(address, left, [](u64 entry) { return (entry & kAttributeIndex) != DCACHE_WRITEBACK; });
  __asm_switch_ttbr(gd->arch.tlb_emerg);
  while (left)
    for (int level = 1; level <= kLastLevel; level++)
      if (u64 done = set_one_region(address, left, wanted, level)) {
        address += done;
        left -= done;
        break;
      }
  __asm_switch_ttbr(gd->arch.tlb_addr);
  if (!uncached) flush_dcache_range(start, start + size);
}

bool mmu_is_mapped(phys_addr_t start, phys_size_t size) {
  return all_entries(start, size, [](u64) { return true; });
}

static bool mmu_status() { return READ_LEVEL(sctlr) & SCTLR_M; }

void dcache_enable() {
  if (!mmu_status()) {
    invalidate_dcache_all();
    __asm_invalidate_tlb_all();
    mmu_setup();
  }
  if (!gd->arch.tlb_fillptr) setup_all_pgtables();
  WRITE_LEVEL(sctlr, READ_LEVEL(sctlr) | SCTLR_C);
  instruction_barrier();  // until then, accesses and table walks may or may not go through the cache
}

void dcache_disable() {
  if (dcache_status() || mmu_status()) __asm_dcache_disable();
}

void dcache_bypass() {
  __asm_dcache_disable();  // even if the caches are off: a program may have left data in them
  mmu_setup();
}

int dcache_status() { return (READ_LEVEL(sctlr) & SCTLR_C) != 0; }
int icache_status() { return (READ_LEVEL(sctlr) & SCTLR_I) != 0; }

void invalidate_icache_all() {
  asm volatile("ic ialluis" ::: "memory");
  data_barrier();
  instruction_barrier();
}

void icache_enable() {
  invalidate_icache_all();
  WRITE_LEVEL(sctlr, READ_LEVEL(sctlr) | SCTLR_I);
}

void icache_disable() { WRITE_LEVEL(sctlr, READ_LEVEL(sctlr) & ~SCTLR_I); }

void invalidate_dcache_all() { __asm_dcache_all(1); }
void flush_dcache_all() { __asm_dcache_all(0); }

static ulong data_line_size() { return 4ul << (READ_SYSREG(ctr_el0) >> 16 & 0xf); }

// `start` must be aligned to a cache line. Handles eight lines per iteration, because this loop takes most of the time
// of loading a large file.
template <class Maintain>
static void for_each_line(ulong start, ulong stop, Maintain maintain) {
  ulong address = start, line = data_line_size();
  auto next = [&] {
    maintain(address);
    address += line;
  };
  if (start < stop) {
    for (ulong rows_end = start + align_down(stop - start, 8 * line); address != rows_end;) {
      next(), next(), next(), next();
      next(), next(), next(), next();
    }
  }
  while (address < stop) next();
  data_barrier();
}

// The processor ignores the low bits of the address, but the simulated board uses them: an unaligned address tells it
// that only a part of the line belongs to the caller, and it reports a loss of other data in the line.
void invalidate_dcache_range(ulong start, ulong stop) {
  auto invalidate = [](ulong address) { asm volatile("dc ivac, %0" ::"r"(address) : "memory"); };
  if (start >= stop) return;
  ulong line = data_line_size();
  if (stop % line) invalidate(stop);
  if (start % line) invalidate(start);
  for_each_line(align_up(start, line), stop, invalidate);
}

void flush_dcache_range(ulong start, ulong stop) {
  for_each_line(align_down(start, data_line_size()), stop, [](ulong address) {
    asm volatile("dc civac, %0" ::"r"(address) : "memory");
  });
}

void flush_cache(ulong start, ulong size) { flush_dcache_range(start, start + size); }

}  // namespace tarn
