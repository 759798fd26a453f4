// Operands of the form "*address": a value in memory, of the width that the command's suffix asks for.
#pragma once

#include "format.h"

namespace tarn {

// One access of exactly that width, because the address may be a register.
inline u64 read_memory(ulong address, int width) {
  switch (width) {
    case 1:
      return *reinterpret_cast<volatile u8 *>(address);
    case 2:
      return *reinterpret_cast<volatile u16 *>(address);
    case 4:
      return *reinterpret_cast<volatile u32 *>(address);
    default:
      return *reinterpret_cast<volatile u64 *>(address);
  }
}

inline const char *text_in_memory(const char *operand) {
  return reinterpret_cast<const char *>(hextoul(operand + 1, nullptr));
}

}  // namespace tarn
