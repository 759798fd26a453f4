// Who lies where while a system is being started: the OS, its ramdisk and its device tree must not get into each
// other's way, nor into that of the running loader.
#pragma once

#include "lib/types.h"
#include "memory_map/lmb.h"

namespace tarn {

struct bootm_headers;

// How much may be written from an address on until something is reached that must stay, such as the running loader.
ulong bootm_room_at(const bootm_headers *images, ulong address);
// Whether the ramdisk has lost a part that it needs, with a message, to something else that lies there.
[[nodiscard]] bool bootm_ramdisk_lacks(bootm_headers *images, ulong start, ulong end, const char *what);
// Refuses a place where the ramdisk or the device tree lies.
[[nodiscard]] int bootm_check_os_place(bootm_headers *images, ulong start, ulong size);
// Keeps both from being written over while places are looked for.
struct HeldCompanions {
  explicit HeldCompanions(bootm_headers *images);
  HeldMemory ramdisk, tree;
};
// For an arm64 kernel that doesn't fit where it should go, or whose device tree reserves memory there: that may be
// copied to, but others write there while the system runs. Most may also lie elsewhere; the others keep their address.
ulong bootm_other_place(bootm_headers *images, ulong kernel, ulong address, ulong size);

}  // namespace tarn
