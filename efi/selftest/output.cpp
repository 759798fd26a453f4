/*
 * Turns printf-like formats into UTF-16 text for the console in `efi_st`, without using the heap.
 * The variadic functions pass their arguments down to print(), which walks the format and feeds a
 * Composer on the stack. The Composer hands its text to the console when it is full, before a
 * string that is written directly, and when it is destroyed.
 */
#include <algorithm>
#include <cstdarg>

#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Collects characters, so that the console is called for longer strings instead of each character.
class Composer {
 public:
  ~Composer() { flush(); }

  void put(char16_t character) {
    // One element stays free for the terminator that flush() adds, so at most 159 characters are
    // collected.
    if (length_ == std::size(text_) - 1) flush();
    text_[length_++] = character;
  }
  void put(const char *text) {
    while (*text) put(char16_t(u8(*text++)));
  }
  // Digits are produced from the lowest up and then put in reverse. 7 with base 16 and two digits
  // gives "07", and 0 still gives one digit.
  void put_number(u64 value, unsigned base, int least_digits) {
    // The largest u64 has 20 decimal digits. `least_digits` must not exceed that either.
    char16_t digits[20];
    int count = 0;
    for (; value || count < std::max(least_digits, 1); value /= base)
      digits[count++] = u"0123456789abcdef"[value % base];
    while (count) put(digits[--count]);
  }
  void put_mac(const u8 *address) {
    for (int i = 0; i < 6; ++i) {
      if (i) put(u':');
      put_number(address[i], 16, 2);
    }
  }
  void put_guid(const u8 *guid) {
    // The first three fields of a GUID are stored with the lowest byte first but printed with the
    // highest first.
    constexpr u8 order[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
    for (int i = 0; i < 16; ++i) {
      if (i == 4 || i == 6 || i == 8 || i == 10) put(u'-');
      put_number(guid[order[i]], 16, 2);
    }
  }
  void write(const char16_t *text) {
    // What was collected before has to appear first, as this string bypasses the buffer.
    flush();
    efi_st.con_out->output_string(efi_st.con_out, text);
  }

 private:
  void flush() {
    if (!length_) return;
    text_[length_] = 0;
    length_ = 0;
    efi_st.con_out->output_string(efi_st.con_out, text_);
  }

  char16_t text_[160];
  size_t length_ = 0;
};

char escaped(char letter) {
  switch (letter) {
    case 'n': return '\n';
    case 'r': return '\r';
    case 't': return '\t';
    default: return letter;
  }
}

// `format` is what follows "%p". Returns the rest of the format, after the letter for the kind of pointer, if any.
const char *put_pointer(Composer &out, const char *format, const void *pointer) {
  switch (*format) {
    case 'm': out.put_mac(static_cast<const u8 *>(pointer)); return format + 1;
    case 's': out.write(static_cast<const char16_t *>(pointer)); return format + 1;
    case 'U': out.put_guid(static_cast<const u8 *>(pointer)); return format + 1;
    default: out.put_number(reinterpret_cast<u64>(pointer), 16, 16); return format;
  }
}

void print(const char *format, va_list arguments) {
  Composer out;
  while (char c = *format++) {
    // Also handles a backslash that reached the format as a character of its own: followed by 'n'
    // it becomes a line feed.
    if (c == '\\' && *format) {
      out.put(char16_t(escaped(*format++)));
      continue;
    }
    if (c == '\\') return;
    if (c != '%') {
      out.put(char16_t(u8(c)));
      continue;
    }
    int digits = 0;
    if (*format == '.' && format[1] >= '0' && format[1] <= '9') {
      // The minimum is a single digit from 0 to 9, and "%.2u" gives 2.
      digits = format[1] - '0';
      format += 2;
    }
    if (!*format) return;
    switch (*format++) {
      case 'd': {
        int value = va_arg(arguments, int);
        if (value < 0) out.put(u'-');
        // Negating after the conversion to u64 also works for the lowest int, which gives
        // 2147483648.
        out.put_number(value < 0 ? -u64(value) : u64(value), 10, digits);
        break;
      }
      case 'u': out.put_number(va_arg(arguments, u32), 10, digits); break;
      case 'x': out.put_number(va_arg(arguments, u32), 16, digits); break;
      case 's': out.put(va_arg(arguments, const char *)); break;
      case 'p': format = put_pointer(out, format, va_arg(arguments, const void *)); break;
      // An unknown letter prints nothing and takes no argument.
      default: break;
    }
  }
}

void print_colored(int color, const char *format, va_list arguments) {
  efi_simple_text_output_protocol *out = efi_st.con_out;
  if (color >= 0) out->set_attribute(out, size_t(color));
  // print() has flushed its text by the time it returns, so the text still gets the color set
  // above. A negative color leaves the attribute alone.
  print(format, arguments);
  if (color >= 0) out->set_attribute(out, EFI_LIGHTGRAY);
}

void report(int color, const char *title, const Report &message, va_list arguments) {
  efi_st_printc(color, runtime_format(title), message.file, message.line);
  print_colored(color, message.format, arguments);
}

}  // namespace

void efi_st_printc_unchecked(int color, const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_colored(color, format, arguments);
  va_end(arguments);
}

void efi_st_printf_unchecked(const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
}

int efi_st_error_unchecked(Report message, ...) {
  va_list arguments;
  va_start(arguments, message);
  report(EFI_LIGHTRED, "%s(%u):\nERROR: ", message, arguments);
  va_end(arguments);
  return 1;
}

void efi_st_todo_unchecked(Report message, ...) {
  va_list arguments;
  va_start(arguments, message);
  report(EFI_YELLOW, "%s(%u):\nTODO: ", message, arguments);
  va_end(arguments);
}

}  // namespace tarn
