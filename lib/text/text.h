// String helpers that the C library does not have.
#pragma once

#include "lib/types.h"

namespace tarn {

// Copy and append within a buffer of `size` bytes, and always terminate the result. Return the length that it would
// have without the limit.
size_t strlcpy(char *destination, const char *source, size_t size);
size_t strlcat(char *destination, const char *source, size_t size);
// Removes trailing white space, and returns the first character after leading white space.
char *strim(char *text);

// The characters that separate words, including the line ends of other systems.
constexpr char kBetweenWords[] = " \t\r\n";
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
// The value of a hexadecimal digit in either case, -1 for any other character.
constexpr int hex_digit_value(char c) {
  if (is_digit(c)) return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}
constexpr bool is_hex_digit(char c) { return hex_digit_value(c) >= 0; }

}  // namespace tarn
