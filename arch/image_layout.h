// Where the loader lies in memory, and how much of it its parts take.
#pragma once

#include "lib/types.h"

// Addresses in the running image; they move with it.
extern "C" {
[[gnu::visibility("hidden")]] extern char __image_copy_start[], __image_copy_end[], _end[], __bss_start[], __bss_end[];
}

namespace tarn {

constexpr ulong kTextBase = 0x89800000;  // where the image is loaded and linked
constexpr ulong kDramBase = 0x80000000;
constexpr ulong kEarlyHeapEnd = 0x90000000;  // crt0_64.S puts it there
constexpr ulong kEarlyHeapLength = 0x500000;
constexpr ulong kHeapLength = 0x2002000;
constexpr ulong kStackAlignment = 16;

}  // namespace tarn
