// The formatting code of printf and related functions.
#include <climits>
#include <cstring>

#include "common/console/console.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "lib/text/errno_text.h"
#include "lib/text/text.h"
#include "lib/text/uuid.h"
#include "text_output.h"

namespace tarn {
namespace {

struct Conversion {
  bool left = false, plus = false, space = false, alternate = false, zero = false, upper = false;
  bool is_signed = false;
  int width = -1, precision = -1;
  char qualifier = 0;  // h, l, L, z, t or none
};

struct Arguments {
  va_list list;
};

bool is_alphanumeric(char c) { return is_digit(c) || is_letter(c); }

int parse_count(const char *&format) {
  int value = 0;
  for (; is_digit(*format); ++format) {
    if (__builtin_mul_overflow(value, 10, &value) || __builtin_add_overflow(value, *format - '0', &value))
      value = INT_MAX;
  }
  return value;
}

Conversion parse_conversion(const char *&format, Arguments &arguments) {
  Conversion conversion;
  for (;; ++format) {
    if (*format == '-') conversion.left = true;
    else if (*format == '+') conversion.plus = true;
    else if (*format == ' ') conversion.space = true;
    else if (*format == '#') conversion.alternate = true;
    else if (*format == '0') conversion.zero = true;
    else break;
  }
  if (is_digit(*format)) {
    conversion.width = parse_count(format);
  } else if (*format == '*') {
    ++format;
    int width = va_arg(arguments.list, int);
    conversion.left |= width < 0;
    conversion.width = width == INT_MIN ? INT_MAX : width < 0 ? -width : width;
  }
  if (*format == '.') {
    ++format;
    if (*format == '*') {
      ++format;
      int precision = va_arg(arguments.list, int);
      conversion.precision = precision < 0 ? 0 : precision;
    } else {
      conversion.precision = parse_count(format);
    }
  }
  if (*format && strchr("hlLZzt", *format)) {
    conversion.qualifier = *format++;
    if (conversion.qualifier == 'l' && *format == 'l') {
      conversion.qualifier = 'L';
      ++format;
    }
  }
  return conversion;
}

void put_number(TextOutput &out, u64 value, uint base, const Conversion &conversion) {
  char sign = 0;
  if (conversion.is_signed) {
    if (s64(value) < 0) {
      sign = '-';
      value = -value;
    } else {
      sign = conversion.plus ? '+' : conversion.space ? ' ' : 0;
    }
  }
  const char *symbols = conversion.upper ? "0123456789ABCDEF" : "0123456789abcdef";
  char digits[22];
  char *first = digits + sizeof digits;
  // Constant divisors, so that no division instruction is needed.
  do {
    if (base == 10) {
      *--first = char('0' + value % 10);
      value /= 10;
    } else if (base == 16) {
      *--first = symbols[value & 15];
      value >>= 4;
    } else {
      *--first = char('0' + (value & 7));
      value >>= 3;
    }
  } while (value);
  long count = digits + sizeof digits - first;
  long precision = conversion.precision > count ? conversion.precision : count;
  long prefix = !conversion.alternate ? 0 : base == 16 ? 2 : base == 8 ? 1 : 0;
  long fill = conversion.width - precision - prefix - (sign ? 1 : 0);

  if (!conversion.left && !conversion.zero) out.pad(' ', fill);
  if (sign) out.put(sign);
  if (prefix) out.put('0');
  if (prefix == 2) out.put(conversion.upper ? 'X' : 'x');
  if (!conversion.left && conversion.zero) out.pad('0', fill);
  out.pad('0', precision - count);
  out.put(first, size_t(count));
  if (conversion.left) out.pad(' ', fill);
}

void put_string(TextOutput &out, const char *text, const Conversion &conversion) {
  if (!text) text = "<NULL>";
  size_t length = conversion.precision < 0 ? strlen(text) : strnlen(text, size_t(conversion.precision));
  long fill = conversion.width - long(length);
  if (!conversion.left) out.pad(' ', fill);
  out.put(text, length);
  if (conversion.left) out.pad(' ', fill);
}

// Width and precision count code points.
void put_string16(TextOutput &out, const char16_t *text, const Conversion &conversion) {
  if (!text) text = u"<NULL>";
  size_t length = utf16_strnlen(text, conversion.precision < 0 ? SIZE_MAX : size_t(conversion.precision));
  long fill = conversion.width - long(length);
  if (!conversion.left) out.pad(' ', fill);
  while (length--) {
    s32 code = utf16_get(&text);
    char bytes[4], *end = bytes;
    if (code <= 0 || utf8_put(code, &end)) *end++ = '?';
    out.put_whole(bytes, size_t(end - bytes));
  }
  if (conversion.left) out.pad(' ', fill);
}

void put_mac(TextOutput &out, const u8 *address, bool colons, const Conversion &conversion) {
  char text[18];
  TextOutput mac{text, sizeof text};
  for (int i = 0; i < 6; ++i) {
    if (colons && i) mac.put(':');
    mac.put_hex(address[i], 2);
  }
  mac.terminate();
  put_string(out, text, conversion);
}

void put_ip4(TextOutput &out, const u8 *address, const Conversion &conversion) {
  char text[16];
  TextOutput ip{text, sizeof text};
  for (int i = 0; i < 4; ++i) {
    if (i) ip.put('.');
    put_number(ip, address[i], 10, {});
  }
  ip.terminate();
  put_string(out, text, conversion);
}

void put_uuid(TextOutput &out, const u8 *binary, char form, const Conversion &conversion) {
  if (form == 's') {
    if (const char *name = uuid_guid_get_str(binary)) return put_string(out, name, conversion);
  }
  int format = form == 'l' || form == 's' ? UUID_STR_FORMAT_GUID
               : form == 'L'              ? UUID_STR_FORMAT_GUID | UUID_STR_UPPER_CASE
               : form == 'B'              ? UUID_STR_UPPER_CASE
                                          : UUID_STR_FORMAT_STD;
  char text[UUID_STR_LEN + 1];
  uuid_bin_to_str(binary, text, format);
  put_string(out, text, conversion);
}

int put_described(TextOutput &out, const pointer_format &format, void *pointer, const Conversion &conversion) {
  if (!pointer) {
    put_string(out, nullptr, conversion);
    return 0;
  }
  char16_t *text = format.text(pointer);
  if (!text) return -ENOMEM;
  put_string16(out, text, conversion);
  format.release(text);
  return 0;
}

// `form` is the text after the 'p'.
int put_pointer(TextOutput &out, const char *form, void *pointer, Conversion conversion) {
  bool is_ip = (form[0] == 'I' || form[0] == 'i') && form[1] == '4';
  for (const pointer_format &format : pointer_format_entries())
    if (form[0] == format.letter) return put_described(out, format, pointer, conversion);
  if (form[0] == 'M' || form[0] == 'm' || form[0] == 'U' || form[0] == 'a' || is_ip) {
    auto *bytes = static_cast<const u8 *>(pointer);
    if (!pointer) {
      put_string(out, nullptr, conversion);
    } else if (is_ip) {
      put_ip4(out, bytes, conversion);
    } else if (form[0] == 'U') {
      put_uuid(out, bytes, form[1], conversion);
    } else if (form[0] == 'a') {
      phys_addr_t address;
      memcpy(&address, bytes, sizeof address);
      put_number(out, address, 16, {.alternate = true, .zero = true, .width = 18});
    } else {
      put_mac(out, bytes, form[0] == 'M', conversion);
    }
    return 0;
  }
  if (conversion.width < 0) {
    conversion.width = 2 * sizeof pointer;
    conversion.zero = true;
  }
  put_number(out, reinterpret_cast<ulong>(pointer), 16, conversion);
  return 0;
}

u64 take_integer(Arguments &arguments, const Conversion &conversion) {
  if (conversion.qualifier && conversion.qualifier != 'h') return va_arg(arguments.list, u64);
  int value = va_arg(arguments.list, int);
  if (conversion.qualifier == 'h') return conversion.is_signed ? u64(s64(s16(value))) : u16(value);
  return conversion.is_signed ? u64(s64(value)) : uint(value);
}

// Writes one conversion. `format` points to its letter, and is moved past it.
int put_conversion(TextOutput &out, const char *&format, Conversion conversion, Arguments &arguments) {
  char letter = *format;
  if (letter) ++format;
  switch (letter) {
    case 'c': {
      char c = char(va_arg(arguments.list, int));
      if (!conversion.left) out.pad(' ', conversion.width - 1l);
      out.put(c);
      if (conversion.left) out.pad(' ', conversion.width - 1l);
      return 0;
    }
    case 's':
      if (conversion.qualifier == 'l') put_string16(out, va_arg(arguments.list, const char16_t *), conversion);
      else put_string(out, va_arg(arguments.list, const char *), conversion);
      return 0;
    case 'p': {
      const char *form = format;
      while (is_alphanumeric(*format)) ++format;
      return put_pointer(out, form, va_arg(arguments.list, void *), conversion);
    }
    case 'n':
      if (conversion.qualifier == 'l') *va_arg(arguments.list, long *) = long(out.length());
      else *va_arg(arguments.list, int *) = int(out.length());
      return 0;
    case 'd':
    case 'i': {
      conversion.is_signed = true;
      u64 value = take_integer(arguments, conversion);
      put_number(out, value, 10, conversion);
      if (letter == 'd' && *format == 'E') {
        ++format;
        out.put(": ", 2);
        put_string(out, errno_str(int(value)), {});
      }
      return 0;
    }
    case 'X': conversion.upper = true; [[fallthrough]];
    case 'x':
    case 'o':
    case 'u':
      put_number(out, take_integer(arguments, conversion), letter == 'u' ? 10 : letter == 'o' ? 8 : 16, conversion);
      return 0;
    default:
      out.put('%');
      if (letter && letter != '%') out.put(letter);
      return 0;
  }
}

}  // namespace

int vsnprintf_internal(char *buffer, size_t size, const char *format, va_list list) {
  TextOutput out{buffer, size};
  Arguments arguments;
  va_copy(arguments.list, list);
  int error = 0;
  while (*format && !error) {
    if (*format != '%') {
      out.put(*format++);
      continue;
    }
    ++format;
    Conversion conversion = parse_conversion(format, arguments);
    error = put_conversion(out, format, conversion, arguments);
  }
  va_end(arguments.list);
  if (error) {
    if (size) buffer[0] = 0;
    return error;
  }
  out.terminate();
  return int(out.length());
}

int vsnprintf(char *buffer, size_t size, const char *format, va_list arguments) {
  return vsnprintf_internal(buffer, size, format, arguments);
}

int snprintf_unchecked(char *buffer, size_t size, const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int length = vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

int vscnprintf(char *buffer, size_t size, const char *format, va_list arguments) {
  int length = vsnprintf(buffer, size, format, arguments);
  if (length < 0 || !size) return 0;
  return size_t(length) < size ? length : int(size - 1);
}

int vsprintf(char *buffer, const char *format, va_list arguments) {
  return vsnprintf(buffer, INT_MAX, format, arguments);
}

int sprintf_unchecked(char *buffer, const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int length = vsprintf(buffer, format, arguments);
  va_end(arguments);
  return length;
}

int vprintf(const char *format, va_list arguments) {
  char buffer[kPrintBufferSize];
  int length = vscnprintf(buffer, sizeof buffer, format, arguments);
  if (length > 0) puts(buffer);
  return length;
}

int printf_unchecked(const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int length = vprintf(format, arguments);
  va_end(arguments);
  return length;
}

char *simple_itoa(u64 value) {
  static char text[22];
  snprintf(text, sizeof text, "%llu", value);
  return text;
}

void print_grouped_ull(u64 value, int digits) {
  char text[32];
  int length = snprintf(text, sizeof text, "%llu", value);
  length = (length > digits ? length + 2 : digits + 2) / 3 * 3;
  length = length < 30 ? length : 30;
  snprintf(text, sizeof text, "%*llu", length, value);
  for (int i = 0; i < length; i += 3) {
    if (i) printf("%c", text[i - 1] == ' ' ? ' ' : ',');
    printf("%.3s", text + i);
  }
}

}  // namespace tarn
