// Which memory there is, and what may be done with it. The answers are lengths: so much of it there is from an address
// on, and 0 where it doesn't begin.
#pragma once

#include <span>

#include "arch/global_data.h"
#include "lib/types.h"

namespace tarn {

// RAM and flash memory, but no DRAM that others own: for images, and for all that is read as it lies.
phys_size_t memory_at(phys_addr_t start);
// Whatever is mapped, registers too.
phys_size_t mapped_at(phys_addr_t start);
// Where data may go, on the chip and at its external bus as well, but not over the running loader. What a device tree
// reserves is there to be filled.
phys_size_t writable_memory_at(phys_addr_t start);
// What nobody uses or has reserved: for what comes over the network, and for whoever looks for a place of his own.
phys_size_t free_ram_at(phys_addr_t start);

// For places that a user chose. Where there is less, a message says where it ends.
[[nodiscard]] bool check_range(phys_addr_t start, phys_size_t size, phys_size_t there, const char *kind = "memory");
// For data to read, and to write.
[[nodiscard]] bool check_memory(phys_addr_t start, phys_size_t size);
[[nodiscard]] bool check_target(phys_addr_t start, phys_size_t size);

// Where the running loader begins, with the room for its stack. It ends at `gd->ram_top`.
inline phys_addr_t loader_bottom() { return gd->start_addr_sp - 16 * MiB; }

// At start-up.
constexpr phys_size_t kLoaderBlock = 2 * MiB;  // has memory attributes of its own
// What the loader takes at the top of memory: its image, and 40 MiB for heap, device tree and stacks.
constexpr phys_size_t loader_room(phys_size_t image) { return align_up(image + 40 * MiB, kLoaderBlock); }
// All DRAM but what must not be touched, not even by chance: the final tables map it. What the firmware shares with the
// loader is mapped even if the tree tells systems to leave it alone.
void plan_dram_map(std::span<const u8> shared = {});
[[nodiscard]] int dram_init_banksize();
phys_size_t get_effective_memsize();
phys_addr_t board_get_usable_ram_top(phys_size_t total_size);

}  // namespace tarn
