// See numbers.h.
#include "numbers.h"

#include "lib/text/text.h"

namespace tarn {

ulong Numbers::read(int index, uint base, ulong highest, ulong absent) {
  return index < count_ ? read_word(words_[index], words_[index], base, highest) : absent;
}

ulong Numbers::read_word(const char *word, const char *digits, uint base, ulong highest) {
  ulong number;
  if (!strict_strtoul(digits, base, &number) && number <= highest) return number;
  if (!wrong_) wrong_ = word;
  return 0;
}

long Numbers::distance(int index, uint base) {
  if (index >= count_) return 0;
  const char *word = words_[index];
  bool negative = *word == '-';
  ulong number = read_word(word, word + negative, base, ~0ul);
  return long(negative ? -number : number);
}

bool Numbers::refused() const {
  if (wrong_) printf("'%s' is not a number\n", wrong_);
  return wrong_;
}

bool NumberParts::take(uint base, u32 *number) {
  char *end;
  ulong value = simple_strtoul(text_, &end, base);
  bool found = end != text_ && is_hex_digit(end[-1]) && value == u32(value);  // a bare "0x" is no number
  *number = found ? u32(value) : 0;
  text_ = end;
  return found;
}

bool NumberParts::take(char separator) {
  if (*text_ != separator) return false;
  ++text_;
  return true;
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
