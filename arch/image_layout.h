// Addresses and sizes of the loader's parts in memory.
#pragma once

#include "lib/types.h"

// Symbols from the linker script. They give addresses in the running copy of the image.
extern "C" {
[[gnu::visibility("hidden")]] extern char __image_copy_start[], __image_copy_end[], _end[], __bss_start[], __bss_end[];
}

namespace tarn {

constexpr ulong kTextBase = 0x89800000;  // where the image is loaded and linked
constexpr ulong kDramBase = 0x80000000;
constexpr ulong kEarlyHeapEnd = 0x90000000;  // must match crt0_64.S
constexpr ulong kEarlyHeapLength = 0x500000;
constexpr ulong kHeapLength = 0x2002000;
constexpr ulong kStackAlignment = 16;

}  // namespace tarn
