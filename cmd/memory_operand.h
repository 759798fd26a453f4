// Operands that name a place in memory.
#pragma once

#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/mtd/flash.h"
#include "lib/memory_access.h"
#include "memory_map/ram.h"
#include "shell/numbers.h"

namespace tarn {

using AddressTest = bool(phys_addr_t start, phys_size_t size);

// How much memory there is from an address on, up to `most`: for data that tell their end themselves.
ulong memory_up_to(ulong address, ulong most, AddressTest &exists = memory_exists);
// Says where the memory ends when there is less.
[[nodiscard]] bool check_range(AddressTest &exists, ulong address, ulong size);

// For commands that need more than a single access: a mistyped address gets a message.
[[nodiscard]] inline bool check_memory(ulong address, ulong size) { return check_range(memory_exists, address, size); }
// Where a command puts data it must not overwrite the running loader, or what is reserved for others. Flash memory does
// not take what is stored to it.
[[nodiscard]] inline bool check_target(ulong address, ulong size) {
  if (!check_memory(address, size)) return false;
  if (!size || (may_receive_data(address, size) && !flash_get_info(address))) return true;
  printf("There is no free memory at 0x%lx\n", address);
  return false;
}
[[nodiscard]] inline bool check_ram(ulong address, ulong size) { return check_range(ram_exists, address, size); }

// For single accesses, which go anywhere, as they are for looking at registers, too. Only what the secure firmware owns
// stays shut, and a place for flash memory where there is none.
[[nodiscard]] inline bool open_memory(ulong address, ulong count, ulong size) {
  ulong length;
  if (__builtin_mul_overflow(count, size, &length)) length = ~0ul;
  return address < kFlashWindows || check_range(address_exists, address, length);
}

// Operands of the form "*address" stand for what lies there; all others are fine as they are.
[[nodiscard]] inline bool check_operand(const char *operand, int width) {
  if (*operand != '*') return true;
  ulong address = leading_hex(operand + 1);
  return width > 0 ? check_range(address_exists, address, width) : check_memory(address, 1);
}

constexpr ulong kLongestMemoryText = 65536;

// A text without end stops where the memory does.
inline std::string_view text_in_memory(const char *operand) {
  ulong address = leading_hex(operand + 1);
  auto *text = reinterpret_cast<const char *>(address);
  return {text, strnlen(text, memory_up_to(address, kLongestMemoryText))};
}

}  // namespace tarn
