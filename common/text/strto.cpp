// Parses numbers and lists in strings.
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

uint select_base(const char *&text, uint base) {
  if (text[0] == '0' && (text[1] | 0x20) == 'x') {
    text += 2;
    return 16;
  }
  return base ? base : text[0] == '0' ? 8 : 10;
}

// Returns false if the number is too large; its lowest 64 bits are stored nevertheless.
bool read_digits(const char *&text, uint base, ulong *number) {
  base = select_base(text, base);
  bool fits = true;
  *number = 0;
  for (int digit; (digit = hex_digit_value(*text)) >= 0 && uint(digit) < base; ++text) {
    fits &= !__builtin_mul_overflow(*number, base, number);
    fits &= !__builtin_add_overflow(*number, uint(digit), number);
  }
  return fits;
}

}  // namespace

ulong simple_strtoul(const char *text, char **end, uint base) {
  ulong result;
  read_digits(text, base, &result);
  if (end) *end = const_cast<char *>(text);
  return result;
}

unsigned long long simple_strtoull(const char *text, char **end, uint base) { return simple_strtoul(text, end, base); }
ulong hextoul(const char *text, char **end) { return simple_strtoul(text, end, 16); }
ulong dectoul(const char *text, char **end) { return simple_strtoul(text, end, 10); }

long simple_strtol(const char *text, char **end, uint base) {
  if (*text == '-') return long(-simple_strtoul(text + 1, end, base));
  return long(simple_strtoul(text, end, base));
}

bool at_line_end(const char *text) {
  if (*text == '\r') ++text;  // from a file with the line ends of other systems
  if (*text == '\n') ++text;
  return !*text;
}

int strict_strtoul(const char *text, uint base, ulong *result) {
  *result = 0;
  const char *end = text;
  ulong value;
  // After a bare "0x", `end` has moved although there was no digit.
  if (!read_digits(end, base, &value) || end == text || !is_hex_digit(end[-1])) return -EINVAL;
  if (!at_line_end(end)) return -EINVAL;
  *result = value;
  return 0;
}

ulong ustrtoul(const char *text, char **end, uint base) {
  ulong result = simple_strtoul(text, end, base);
  int shift = 0;
  switch (**end | 0x20) {
    case 'g': shift = 30; break;
    case 'm': shift = 20; break;
    case 'k': shift = 10; break;
    default: return result;
  }
  ++*end;
  if (**end == 'i') ++*end;
  if (**end == 'B') ++*end;
  return result << shift;
}

unsigned long long ustrtoull(const char *text, char **end, uint base) { return ustrtoul(text, end, base); }

long trailing_strtoln_end(const char *text, const char *end, const char **digits) {
  if (!end) end = text + strlen(text);
  const char *first = end;
  while (first > text && is_digit(first[-1])) --first;
  if (first == text) first = end;
  if (digits) *digits = first;
  if (first == end) return -1;
  ulong number = 0;
  for (; first < end; ++first) number = number * 10 + ulong(*first - '0');
  return long(number);
}

long trailing_strtoln(const char *text, const char *end) { return trailing_strtoln_end(text, end, nullptr); }
long trailing_strtol(const char *text) { return trailing_strtoln(text, nullptr); }

const char **str_to_list(const char *text) {
  size_t count = *text ? 1 : 0;
  for (const char *c = text; *c; ++c) count += *c == ' ';
  auto list = HeapPtr<const char *>::zeroed(count + 1);
  if (!list || !count) return list.release();
  char *copy = strdup(text);
  if (!copy) return nullptr;
  for (size_t i = 0; i < count; ++i) {
    list[i] = copy;
    copy += strcspn(copy, " ");
    *copy++ = 0;
  }
  return list.release();
}

void str_free_list(const char **list) {
  if (!list) return;
  free(const_cast<char *>(list[0]));
  free(list);
}

}  // namespace tarn
