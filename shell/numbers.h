// The numbers on a command line. Mistyped ones are rejected, except by the functions whose names begin with "leading".
#pragma once

#include "common/text/format.h"
#include "lib/types.h"

namespace tarn {

// Reads the operands of a command and remembers the first one that isn't a number. Commands must check for that before
// they do anything: read as 0, a mistyped number could be the address of a loader or a partition table.
class Numbers {
 public:
  Numbers(int argc, char *const argv[]) : count_{argc}, words_{argv} {}

  // `absent` is the value of an operand that isn't given.
  ulong hex(int index, ulong absent = 0) { return read(index, 16, ~0ul, absent); }
  int decimal(int index, int absent = 0) { return int(read(index, 10, 0x7fffffff, ulong(absent))); }
  // Also accepts a leading "-".
  long distance(int index, uint base);

  bool valid() const { return !wrong_; }  // for commands that answer with their usage
  bool refused() const;                   // also prints the first wrong operand

 private:
  ulong read(int index, uint base, ulong highest, ulong absent);
  ulong read_word(const char *word, const char *digits, uint base, ulong highest);

  int count_;
  char *const *words_;
  const char *wrong_ = nullptr;
};

// For commands that handle mistyped numbers themselves.
[[nodiscard]] inline bool parse_ulong(const char *text, uint base, ulong *number) {
  return !strict_strtoul(text, base, number);
}
[[nodiscard]] bool parse_u32(const char *text, uint base, u32 *number);
// A hexadecimal number. Anything else gets a message.
[[nodiscard]] bool parse_number(const char *text, u64 *number);

// Reads an operand that is made of several numbers, such as "0:1" or "2-7", from the front.
class NumberParts {
 public:
  explicit NumberParts(const char *text) : text_{text} {}

  bool take(uint base, u32 *number);  // false, and 0, if there are no digits or too many
  bool take(char separator);
  bool at_end() const { return at_line_end(text_); }

 private:
  const char *text_;
};

// Scripts rely on some commands to read only the leading digits of a word, and 0 if there are none.
inline ulong leading_hex(const char *text) { return hextoul(text, nullptr); }
inline ulong leading_decimal(const char *text) { return dectoul(text, nullptr); }
// Accepts a base prefix, as in C, and a leading "-".
inline long leading_number(const char *text) { return simple_strtol(text, nullptr, 0); }

}  // namespace tarn
