// Start-up: the image's own addresses and the steps of the two initialisation lists.
#pragma once

#include "arch/global_data.h"
#include "lib/types.h"

// Addresses in the running image; they move with it.
extern "C" {
[[gnu::visibility("hidden")]] extern char __image_copy_start[], __image_copy_end[], _end[], __bss_start[], __bss_end[];
}

namespace tarn {

constexpr ulong kTextBase = 0x89800000;  // where the image is loaded and linked
constexpr ulong kDramBase = 0x80000000;
constexpr ulong kEarlyHeapLength = 0x500000;
constexpr ulong kHeapLength = 0x2002000;
constexpr ulong kStackAlignment = 16;

using init_fnc_t = int (*)();

// The device tree that the earlier boot stage handed over; null when it gave none.
extern "C" ulong nt_fw_dtb;

int dram_init();
int dram_init_banksize();
// Only the memory from the loader's load address up is mapped from the start. Whoever writes to an address that a user
// or an image chose calls this first; what the memory blocks (lmb.h) hand out is usable already. False when a part of
// the range must never be mapped.
bool dram_make_usable(phys_addr_t start, phys_size_t size);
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
phys_size_t get_effective_memsize();
phys_addr_t board_get_usable_ram_top(phys_size_t total_size);
int initf_malloc();
[[noreturn]] void run_main_loop();

}  // namespace tarn
