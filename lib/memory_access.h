// Single accesses to memory or registers, at an address and with a width that the user has chosen.
#pragma once

#include "lib/types.h"

namespace tarn {

// `width` is 1, 2, 4 or 8 bytes. Values at unaligned addresses are accessed byte by byte, because only ordinary memory
// supports unaligned accesses.
inline u64 read_memory(ulong address, int width) {
  if (address % ulong(width)) {
    u64 value = 0;
    for (int i = width; i--;) value = value << 8 | *reinterpret_cast<volatile u8 *>(address + ulong(i));
    return value;
  }
  switch (width) {
    case 1: return *reinterpret_cast<volatile u8 *>(address);
    case 2: return *reinterpret_cast<volatile u16 *>(address);
    case 4: return *reinterpret_cast<volatile u32 *>(address);
    default: return *reinterpret_cast<volatile u64 *>(address);
  }
}

inline void write_memory(ulong address, int width, u64 value) {
  if (address % ulong(width)) {
    for (int i = 0; i < width; i++) *reinterpret_cast<volatile u8 *>(address + ulong(i)) = u8(value >> 8 * i);
    return;
  }
  switch (width) {
    case 1: *reinterpret_cast<volatile u8 *>(address) = u8(value); return;
    case 2: *reinterpret_cast<volatile u16 *>(address) = u16(value); return;
    case 4: *reinterpret_cast<volatile u32 *>(address) = u32(value); return;
    default: *reinterpret_cast<volatile u64 *>(address) = value;
  }
}

}  // namespace tarn
