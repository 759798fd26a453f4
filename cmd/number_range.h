// Ranges of numbers as typed, such as "2-7", which includes both ends.
#pragma once

#include "lib/types.h"
#include "shell/numbers.h"

namespace tarn {

struct NumberRange {
  uint first, last;

  bool is_single() const { return first == last; }
  bool holds(uint number) const { return number >= first && number <= last; }

  // Parses hexadecimal numbers. Returns false and leaves the range unchanged if the text isn't a range.
  [[nodiscard]] bool parse(const char *text) {
    NumberParts in{text};
    u32 from, to;
    if (!in.take(16, &from)) return false;
    to = from;
    if (in.take('-') && !in.at_end() && !in.take(16, &to)) return false;
    if (!in.at_end() || from > 0xffff || to > 0xffff) return false;
    *this = {from, to};
    return true;
  }
};

}  // namespace tarn
