// Formats that are compared with their arguments while the loader is compiled. A function that takes a format is a
// template that calls the function doing the work:
//
//   int printf_unchecked(const char *format, ...);
//   template <class... Arguments>
//   int printf(Format<Arguments...> format, Arguments... arguments) {
//     return printf_unchecked(format.text, arguments...);
//   }
//
// A format that isn't constant is passed as runtime_format(text). It isn't checked, so the caller must make sure that
// the arguments match.
#pragma once

#include <type_traits>

#include "lib/types.h"

namespace tarn {

enum class FormatKind : u8 { kSmall, kLarge, kText, kWideText, kPointer, kOther };

template <class T>
consteval FormatKind format_kind() {
  if constexpr (std::is_same_v<T, char *> || std::is_same_v<T, const char *>) return FormatKind::kText;
  // Strings in records can consist of u8.
  else if constexpr (std::is_same_v<T, u8 *> || std::is_same_v<T, const u8 *>) return FormatKind::kText;
  else if constexpr (std::is_same_v<T, char16_t *> || std::is_same_v<T, const char16_t *>) return FormatKind::kWideText;
  else if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>) return FormatKind::kPointer;
  else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
    return sizeof(T) == 8 ? FormatKind::kLarge : FormatKind::kSmall;
  else return FormatKind::kOther;
}

// Not constexpr, so that a call is a compile-time error. The function's name tells what is wrong.
inline void format_wants_more_arguments() {}
inline void format_wants_fewer_arguments() {}
inline void format_wants_another_type() {}
inline void format_has_an_unknown_conversion() {}

struct RuntimeFormat {
  const char *text;
};
constexpr RuntimeFormat runtime_format(const char *text) { return {text}; }

consteval void check_format(const char *format, const FormatKind *kinds, size_t count) {
  size_t next = 0;
  auto take = [&](auto... fitting) {
    if (next == count) format_wants_more_arguments();
    if (((kinds[next] != fitting) && ...)) format_wants_another_type();
    ++next;
  };
  auto number = [&](const char *c) {
    if (*c == '*') return take(FormatKind::kSmall), c + 1;
    while (*c >= '0' && *c <= '9') ++c;
    return c;
  };
  for (const char *c = format; *c; ++c) {
    if (*c != '%') continue;
    ++c;
    while (*c == '-' || *c == '+' || *c == ' ' || *c == '#' || *c == '0') ++c;
    c = number(c);
    if (*c == '.') c = number(c + 1);
    char size = 0;
    if (*c == 'h' || *c == 'l' || *c == 'L' || *c == 'Z' || *c == 'z' || *c == 't') size = *c++;
    if (size == 'l' && *c == 'l') ++c;
    switch (*c) {
      case '%': break;
      case 'c': take(FormatKind::kSmall); break;
      case 's': take(size == 'l' ? FormatKind::kWideText : FormatKind::kText); break;
      case 'p': take(FormatKind::kPointer, FormatKind::kText, FormatKind::kWideText); break;
      case 'd':
      case 'i':
      case 'u':
      case 'o':
      case 'x':
      case 'X': take(size && size != 'h' ? FormatKind::kLarge : FormatKind::kSmall); break;
      default: format_has_an_unknown_conversion();
    }
  }
  if (next != count) format_wants_fewer_arguments();
}

template <class... Arguments>
struct CheckedFormat {
  const char *text;
  consteval CheckedFormat(const char *format) : text{format} {
    constexpr FormatKind kinds[] = {format_kind<Arguments>()..., FormatKind::kOther};
    check_format(format, kinds, sizeof...(Arguments));
  }
  constexpr CheckedFormat(RuntimeFormat format) : text{format.text} {}
};
template <class... Arguments>
using Format = CheckedFormat<std::type_identity_t<Arguments>...>;

}  // namespace tarn
