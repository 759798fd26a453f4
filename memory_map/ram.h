// Which memory there is, and what may be done with it. These functions return how many bytes of it follow from an
// address on, 0 if the address itself doesn't qualify.
#pragma once

#include <span>

#include "arch/global_data.h"
#include "lib/types.h"

namespace tarn {

// RAM and flash memory, except DRAM that must not be mapped: for images and other data that is read in place.
phys_size_t memory_at(phys_addr_t start);
// Anything that is mapped, including registers.
phys_size_t mapped_at(phys_addr_t start);
// Memory that data may be written to, including on-chip RAM and the external bus, but not the running loader. Ranges
// that a device tree reserves are included: they are there to be filled.
phys_size_t writable_memory_at(phys_addr_t start);
// RAM that is neither used nor reserved: for data from the network, and for callers that choose an address themselves.
phys_size_t free_ram_at(phys_addr_t start);

// For ranges that a user chose. If less memory is there, a message says where it ends.
[[nodiscard]] bool check_range(phys_addr_t start, phys_size_t size, phys_size_t there, const char *kind = "memory");
// The same for ranges to read from, and to write to.
[[nodiscard]] bool check_memory(phys_addr_t start, phys_size_t size);
[[nodiscard]] bool check_target(phys_addr_t start, phys_size_t size);

// The lowest address of the running loader, including room for its stack. The loader ends at `gd->ram_top`.
inline phys_addr_t loader_bottom() { return gd->start_addr_sp - 16 * MiB; }

// At start-up.
constexpr phys_size_t kLoaderBlock = 2 * MiB;  // the size of a page-table block, which has its own memory attributes
// What the loader takes at the top of memory: its image, and 40 MiB for heap, device tree and stacks.
constexpr phys_size_t loader_room(phys_size_t image) { return align_up(image + 40 * MiB, kLoaderBlock); }
// Plans the final page tables: they map all DRAM except what must not be accessed, not even speculatively. Memory that
// the firmware shares with the loader is mapped even if the device tree reserves it.
void plan_dram_map(std::span<const u8> shared = {});
[[nodiscard]] int dram_init_banksize();
phys_size_t get_effective_memsize();
phys_addr_t board_get_usable_ram_top(phys_size_t total_size);

}  // namespace tarn
