// Operands that name a place in memory.
#pragma once

#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/memory_access.h"
#include "memory_map/ram.h"
#include "shell/numbers.h"

namespace tarn {

// For commands that look at memory item by item. They reach registers, too, and crash where nothing answers; of the
// DRAM they only see what no others own.
[[nodiscard]] inline bool check_items(ulong address, ulong count, ulong size) {
  ulong length;
  if (__builtin_mul_overflow(count, size, &length)) length = ~0ul;
  return address - gd->ram_base >= gd->ram_size || check_range(address, length, memory_at(address));
}

// Operands of the form "*address" stand for what lies there; all others are fine as they are.
[[nodiscard]] inline bool check_operand(const char *operand, int width) {
  if (*operand != '*') return true;
  ulong address = leading_hex(operand + 1);
  return width > 0 ? check_items(address, 1, width) : check_memory(address, 1);
}

constexpr ulong kLongestMemoryText = 65536;

// A text without end stops where the memory does.
inline std::string_view text_in_memory(const char *operand) {
  ulong address = leading_hex(operand + 1);
  auto *text = reinterpret_cast<const char *>(address);
  return {text, strnlen(text, std::min(mapped_at(address), kLongestMemoryText))};
}

}  // namespace tarn
