// Operands that name a place in memory.
#pragma once

#include "common/console/console.h"
#include "common/startup/init.h"
#include "lib/memory_access.h"
#include "lib/text/format.h"

namespace tarn {

// For commands that need more than a single access: a mistyped address gets a message.
inline bool check_memory(ulong address, ulong size) {
  if (memory_exists(address, size)) return true;
  printf("There is no memory at 0x%lx\n", address);
  return false;
}

// Of the form "*address".
inline const char *text_in_memory(const char *operand) {
  return reinterpret_cast<const char *>(hextoul(operand + 1, nullptr));
}

}  // namespace tarn
