// Who lies where while a system is being started. What was found and checked must reach the system as it is, so whoever
// moves, copies or unpacks something asks here. Of all parts only the OS gives way: it goes to where it should run or,
// when somebody is there, to the largest free memory. Ramdisk and tree move once, when it has its place.
#pragma once

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

struct bootm_headers;

// How much may be written from an address on until others' memory is reached, such as the running loader's.
ulong bootm_room_at(const bootm_headers *images, ulong address);
// The same until a part of the system is reached: its image, the OS in it, the ramdisk or the device tree.
ulong bootm_room_before_parts(const bootm_headers *images, ulong address);
// The memory from an address on in which nothing lies that is still needed or that the system's tree reserves.
lmb_property bootm_free_at(const bootm_headers *images, ulong address);
// The largest one, within "bootm_low" and "bootm_size" if that is enough. It begins as far from a 2 MiB boundary as the
// address, since kernels depend on that.
lmb_property bootm_free_elsewhere(const bootm_headers *images, ulong address, ulong size);

// Where an unpacked OS runs that should run at an address and needs so much memory. Most arm64 kernels may lie
// anywhere; others have to do with what is left there.
ulong bootm_place_with_room(const bootm_headers *images, ulong address, ulong size);
// Refuses a place of the OS where the ramdisk, the device tree or, on boards that start only signed systems, a loadable
// lies.
[[nodiscard]] int bootm_check_os_place(const bootm_headers *images, ulong start, ulong size);
// Refuses a ramdisk that loses something to what lies there or is about to.
[[nodiscard]] int bootm_check_ramdisk(const bootm_headers *images, ulong start, ulong end, const char *what,
                                      bool is_there = true);
// Refuses a device tree that has got into the ramdisk's way, which only happens when the list of reservations is full.
[[nodiscard]] int bootm_check_tree_place(const bootm_headers *images, ulong size);
// Keeps what the system finds where it lies now: the memory that its tree reserves, and its loadables.
void bootm_reserve_for_system(bootm_headers *images);

}  // namespace tarn
