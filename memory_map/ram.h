// Which memory there is, and whether something may be put there.
#pragma once

#include "arch/global_data.h"
#include "lib/types.h"

namespace tarn {

// Only the memory from the loader's load address up is mapped from the start. Whoever writes to an address that a user
// or an image chose calls this first; what the memory blocks (lmb.h) hand out is usable already. False when a part of
// the range must never be mapped.
[[nodiscard]] bool dram_make_usable(phys_addr_t start, phys_size_t size);
// Whether anything answers at an address that a user typed: memory or a peripheral. The DRAM there is usable then.
bool address_exists(phys_addr_t start, phys_size_t size);
// The same without the peripherals, whose registers are for single accesses.
bool memory_exists(phys_addr_t start, phys_size_t size);
// Images, kernels and device trees belong into RAM.
inline bool ram_exists(phys_addr_t start, phys_size_t size) {
  return start >= gd->ram_base && memory_exists(start, size);
}
// How much RAM from an address on is not in use, by the running loader or by anybody else.
phys_size_t free_ram_at(phys_addr_t start);
// Whether a file may be put there. It can be written at once then.
bool ram_is_free(phys_addr_t start, phys_size_t size);
// The same for plain data, which may also go to other memory than RAM.
inline bool may_receive_data(phys_addr_t start, phys_size_t size) {
  return start < gd->ram_base ? memory_exists(start, size) : ram_is_free(start, size);
}

// At start-up.
[[nodiscard]] int dram_init_banksize();
phys_size_t get_effective_memsize();
phys_addr_t board_get_usable_ram_top(phys_size_t total_size);

}  // namespace tarn
