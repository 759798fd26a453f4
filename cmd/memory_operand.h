// Command operands that are addresses in memory.
#pragma once

#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/memory_access.h"
#include "memory_map/ram.h"
#include "shell/numbers.h"

namespace tarn {

// Checks a range for commands that access memory item by item. Registers are allowed, too, although the access crashes
// if no device responds at the address. What isn't mapped can't be reached in any case.
[[nodiscard]] inline bool check_items(ulong address, ulong count, ulong size) {
  ulong length;
  if (__builtin_mul_overflow(count, size, &length)) length = ~0ul;
  return check_range(address, length, mapped_at(address));
}

// Checks the address in an operand of the form "*address", which means the value stored there. All other operands are
// valid.
[[nodiscard]] inline bool check_operand(const char *operand, int width) {
  if (*operand != '*') return true;
  ulong address = leading_hex(operand + 1);
  return width > 0 ? check_items(address, 1, width) : check_memory(address, 1);
}

constexpr ulong kLongestMemoryText = 65536;

// Returns the string at the address in an operand "*address". If it has no terminating zero, it ends after
// kLongestMemoryText bytes or at the end of mapped memory.
inline std::string_view text_in_memory(const char *operand) {
  ulong address = leading_hex(operand + 1);
  auto *text = reinterpret_cast<const char *>(address);
  return {text, strnlen(text, std::min(mapped_at(address), kLongestMemoryText))};
}

}  // namespace tarn
