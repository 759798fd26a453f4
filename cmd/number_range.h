// Ranges of numbers as typed, such as "2-7" with both ends.
#pragma once

#include "common/text/format.h"
#include "lib/types.h"

namespace tarn {

struct NumberRange {
  uint first, last;

  bool is_single() const { return first == last; }
  bool holds(uint number) const { return number >= first && number <= last; }

  // Hexadecimal. Leaves the range as it is when the text is none.
  [[nodiscard]] bool parse(const char *text) {
    char *end;
    ulong from = hextoul(text, &end), to = from;
    if (end == text) return false;
    if (*end == '-' && *++end) {
      const char *second = end;
      to = hextoul(second, &end);
      if (end == second) return false;
    }
    if (*end || from > 0xffff || to > 0xffff) return false;
    *this = {uint(from), uint(to)};
    return true;
  }
};

}  // namespace tarn
