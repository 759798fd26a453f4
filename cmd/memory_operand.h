// Operands of the form "*address": a value in memory, of the width that the command's suffix asks for.
#pragma once

#include "format.h"
#include "memory_access.h"

namespace tarn {

inline const char *text_in_memory(const char *operand) {
  return reinterpret_cast<const char *>(hextoul(operand + 1, nullptr));
}

}  // namespace tarn
