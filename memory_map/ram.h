// Which memory there is, and whether something may be put there.
#pragma once

#include "arch/global_data.h"
#include "lib/types.h"

namespace tarn {

// From here up to the RAM flash memories appear, where there are any.
constexpr phys_addr_t kFlashWindows = 0x60000000;

// Whether anything answers at an address that a user typed: memory or a peripheral. DRAM that others own doesn't.
bool address_exists(phys_addr_t start, phys_size_t size);
// The same without the peripherals, whose registers are for single accesses.
bool memory_exists(phys_addr_t start, phys_size_t size);
// Images, kernels and device trees belong into RAM.
inline bool ram_exists(phys_addr_t start, phys_size_t size) {
  return start >= gd->ram_base && memory_exists(start, size);
}
// How much RAM from an address on is not in use, by the running loader or by anybody else.
phys_size_t free_ram_at(phys_addr_t start);
// Whether a file may be put there.
bool ram_is_free(phys_addr_t start, phys_size_t size);
// The same for plain data, which may also go to other memory than RAM.
inline bool may_receive_data(phys_addr_t start, phys_size_t size) {
  return start < gd->ram_base ? memory_exists(start, size) : ram_is_free(start, size);
}

// Where the running loader begins, with the room for its stack. It ends at `gd->ram_top`.
inline phys_addr_t loader_bottom() { return gd->start_addr_sp - 16 * MiB; }

// At start-up.
constexpr phys_size_t kLoaderBlock = 2 * MiB;  // has memory attributes of its own
// What the loader takes at the top of memory: its image, and 40 MiB for heap, device tree and stacks.
constexpr phys_size_t loader_room(phys_size_t image) { return align_up(image + 40 * MiB, kLoaderBlock); }
void plan_dram_map();  // all DRAM but what must not be touched, not even by chance: the final tables map it
[[nodiscard]] int dram_init_banksize();
phys_size_t get_effective_memsize();
phys_addr_t board_get_usable_ram_top(phys_size_t total_size);

}  // namespace tarn
