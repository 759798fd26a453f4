// Formatted output and number parsing. The formats are this loader's own: besides the usual conversions there are %pM
// and %pm (MAC address with and without colons), %pI4 (IPv4 address), %pU[blBLs] (UUID or GUID), %pa (pointer to a
// physical address), %ls (UTF-16 string) and %dE (error number with its text). All letters and digits after %p belong
// to the conversion. The compiler compares constant formats with their arguments (checked_format.h). Higher layers add
// conversions with POINTER_FORMAT: %pD is a UEFI device path.
#pragma once

#include <cstdarg>

#include "common/text/checked_format.h"
#include "lib/containers/linker_list.h"
#include "lib/types.h"

namespace tarn {

// At most 1043 characters of one call reach the console.
constexpr size_t kPrintBufferSize = 1044;
int printf_unchecked(const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline int printf(Format<Arguments...> format, Arguments... arguments) {
  return printf_unchecked(format.text, arguments...);
}
int vprintf(const char *format, va_list arguments);

// These return the length that the whole text would have; vscnprintf returns the length that was stored.
int snprintf_unchecked(char *buffer, size_t size, const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline int snprintf(char *buffer, size_t size, Format<Arguments...> format,
                                           Arguments... arguments) {
  return snprintf_unchecked(buffer, size, format.text, arguments...);
}
int vsnprintf(char *buffer, size_t size, const char *format, va_list arguments);
int vsnprintf_internal(char *buffer, size_t size, const char *format, va_list arguments);
int vscnprintf(char *buffer, size_t size, const char *format, va_list arguments);
int sprintf_unchecked(char *buffer, const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline int sprintf(char *buffer, Format<Arguments...> format, Arguments... arguments) {
  return sprintf_unchecked(buffer, format.text, arguments...);
}
int vsprintf(char *buffer, const char *format, va_list arguments);

struct pointer_format {
  char letter;                       // after "%p"
  char16_t *(*text)(void *pointer);  // null if memory is exhausted
  void (*release)(char16_t *text);
};
LINKER_LIST(pointer_format, pointer_format)
#define POINTER_FORMAT(name) LINKER_LIST_ENTRY(::tarn::pointer_format, pointer_format, name)

// Returns a static buffer, which the next call overwrites.
char *simple_itoa(u64 value);
void print_grouped_ull(u64 value, int digits);
// Prints a size such as "1.5 MiB", followed by `suffix`.
void print_size(u64 size, const char *suffix);

int display_options();
char *display_options_get_banner(bool newlines, char *buffer, int size);
char *display_options_get_banner_priv(bool newlines, const char *build_tag, char *buffer, int size);

// One line of a memory display: `count` items of `width` bytes. `line_length` is in items, 0 for 16 bytes.
int hexdump_line(ulong address, const void *data, uint width, uint count, uint line_length, char *out, int size);
int print_buffer(ulong address, const void *data, uint width, uint count, uint line_length);

enum dump_prefix_t : int { DUMP_PREFIX_NONE, DUMP_PREFIX_ADDRESS, DUMP_PREFIX_OFFSET };
int hex_dump_to_buffer(const void *data, size_t length, int row_size, int group_size, char *line, size_t line_size,
                       bool ascii);
int print_hex_dump(const char *prefix, int prefix_type, int row_size, int group_size, const void *data, size_t length,
                   bool ascii);
void print_hex_dump_bytes(const char *prefix, int prefix_type, const void *data, size_t length);

// A leading "0x" selects base 16 whatever base was asked for. With base 0, a leading "0" selects octal. Parsing stops
// at the first character that is not a digit; its address is stored in `end`, unless that is null.
ulong simple_strtoul(const char *text, char **end, uint base);
unsigned long long simple_strtoull(const char *text, char **end, uint base);
long simple_strtol(const char *text, char **end, uint base);
ulong hextoul(const char *text, char **end);
ulong dectoul(const char *text, char **end);
// Whether the rest of the text is empty, apart from a line end.
[[nodiscard]] bool at_line_end(const char *text);
// Returns 0 if the whole text, apart from a line end, is a number, otherwise -EINVAL.
[[nodiscard]] int strict_strtoul(const char *text, uint base, ulong *result);
// With a size suffix such as "4k", "4KB" or "4KiB"; `end` is required.
ulong ustrtoul(const char *text, char **end, uint base);
unsigned long long ustrtoull(const char *text, char **end, uint base);

// The number at the end of a name ("mmc1" -> 1), -1 if there is none.
long trailing_strtoln_end(const char *text, const char *end, const char **digits);
long trailing_strtoln(const char *text, const char *end);
long trailing_strtol(const char *text);

// Splits a string at every space into a null-terminated array, which must be freed with str_free_list. Returns null if
// memory is exhausted.
const char **str_to_list(const char *text);
void str_free_list(const char **list);

}  // namespace tarn
