// Operands that are numbers.
#pragma once

#include "common/text/format.h"

namespace tarn {

// A hexadecimal number. Anything else gets a message: taken for 0, it would name the place of a loader or of a
// partition table.
inline bool parse_number(const char *text, u64 *number) {
  if (str2off(text, number)) return true;
  printf("'%s' is not a number\n", text);
  return false;
}

}  // namespace tarn
