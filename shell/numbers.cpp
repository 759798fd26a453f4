// See numbers.h.
#include "numbers.h"

namespace tarn {

ulong Numbers::read(int index, uint base, ulong highest, ulong absent) {
  if (index >= count_) return absent;
  ulong number;
  if (!strict_strtoul(words_[index], base, &number) && number <= highest) return number;
  if (!wrong_) wrong_ = words_[index];
  return 0;
}

bool Numbers::refused() const {
  if (wrong_) printf("'%s' is not a number\n", wrong_);
  return wrong_;
}

bool parse_u32(const char *text, uint base, u32 *number) {
  ulong value;
  if (strict_strtoul(text, base, &value)) return false;
  *number = u32(value);
  return value == *number;
}

bool parse_number(const char *text, u64 *number) {
  char *word = const_cast<char *>(text);
  Numbers words{1, &word};
  *number = words.hex(0);
  return !words.refused();
}

}  // namespace tarn
