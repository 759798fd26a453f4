// Who lies where while a system is being started. What was found and checked must reach the system as it is: only here
// stands what of it is still needed, and whoever moves, copies or unpacks something asks here.
#pragma once

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

struct bootm_headers;

// How much may be written from an address on until something is reached that must stay, such as the running loader
// or a loadable.
ulong bootm_room_at(const bootm_headers *images, ulong address);
// The same until a part of the system is reached: its image, the OS in it, the ramdisk or the device tree.
ulong bootm_room_before_parts(const bootm_headers *images, ulong address);
// Whether the ramdisk has lost a part that it needs, with a message, to something else that lies there.
[[nodiscard]] bool bootm_ramdisk_lacks(bootm_headers *images, ulong start, ulong end, const char *what);
// Refuses a place where the ramdisk or the device tree lies.
[[nodiscard]] int bootm_check_os_place(bootm_headers *images, ulong start, ulong size);
// Keeps both from being written over while places are looked for.
struct HeldCompanions {
  explicit HeldCompanions(bootm_headers *images);
  HeldMemory ramdisk, tree;
};
// Where a part can go that is in the way of the OS, which may take so much memory at its load address. It may share
// memory with the old place. 0 when there is none.
ulong bootm_spare_place(const bootm_headers *images, ulong part, ulong size, ulong os_size);
// For an arm64 kernel that doesn't fit where it should go, or whose device tree reserves memory there: that may be
// copied to, but others write there while the system runs. Most may also lie elsewhere; the others keep their address.
ulong bootm_other_place(const bootm_headers *images, ulong kernel, ulong address, ulong size);
// Refuses a device tree that has got into the ramdisk's way, which only happens when the list of reservations is full.
[[nodiscard]] int bootm_check_tree_place(const bootm_headers *images, ulong size);
// Keeps what the system finds where it lies now: the memory that its tree reserves, and its loadables.
void bootm_reserve_for_system(bootm_headers *images);

}  // namespace tarn
