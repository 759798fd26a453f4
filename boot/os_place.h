// The memory layout while a system is being started. Parts that were found and checked must reach the system unchanged,
// so code that moves, copies or unpacks something asks here first. Only the OS itself makes way: it goes to where it
// should run or, if that is occupied, to the largest free block. Ramdisk and device tree move once, after the OS.
#pragma once

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

struct bootm_headers;

// How many bytes can be written at an address before reaching reserved memory, such as the running loader's.
ulong bootm_room_at(const bootm_headers *images, ulong address);
// The same, before reaching a part of the system: its image, the OS in it, the ramdisk or the device tree.
ulong bootm_room_before_parts(const bootm_headers *images, ulong address);
// The free memory from an address on: neither still needed nor reserved by the system's device tree.
lmb_property bootm_free_at(const bootm_headers *images, ulong address);
// The largest free block, within "bootm_low" and "bootm_size" if that is enough. It has the same offset from a 2 MiB
// boundary as the address, since kernels depend on that.
lmb_property bootm_free_elsewhere(const bootm_headers *images, ulong address, ulong size);

// Where to run an unpacked OS that needs this much memory. If the address lacks room, most arm64 kernels can run
// elsewhere; any other OS has to stay there.
ulong bootm_place_with_room(const bootm_headers *images, ulong address, ulong size);
// Fails if the OS would overlap the ramdisk, the device tree or, on boards that start only signed systems, a loadable.
[[nodiscard]] int bootm_check_os_place(const bootm_headers *images, ulong start, ulong size);
// Fails if other data in this range overlaps the ramdisk. `is_there`: it has already been written.
[[nodiscard]] int bootm_check_ramdisk(const bootm_headers *images, ulong start, ulong end, const char *what,
                                      bool is_there = true);
// Fails if the device tree overlaps the moved ramdisk, which only happens when the list of reservations is full.
[[nodiscard]] int bootm_check_tree_place(const bootm_headers *images, ulong size);
// Reserves what the system expects to stay in place: the memory that its device tree reserves, and its loadables.
void bootm_reserve_for_system(bootm_headers *images);

}  // namespace tarn
