// Conversions between UTF-8 and UTF-16, case mapping and code page 437. A code point is an s32: 0 is the end of the
// string, -1 an invalid sequence. Counts are code points unless said otherwise.
#pragma once

#include <string_view>

#include "lib/types.h"

namespace tarn {

s32 utf8_get(const char **source);
int utf8_put(s32 code, char **destination);
s32 utf16_get(const char16_t **source);
int utf16_put(s32 code, char16_t **destination);
// The length of the text without an incomplete character at its end.
size_t utf8_whole_length(std::string_view text);
// Reads a character from the console. Returns 1 if there is none.
[[nodiscard]] int console_read_unicode(s32 *code);

// Lengths of the converted text, without the terminator.
size_t utf8_utf16_strnlen(const char *source, size_t count);
size_t utf16_utf8_strnlen(const char16_t *source, size_t count);
// Convert and terminate a string, and leave `*destination` at the terminator. Invalid parts become '?'. Return -1 if a
// pointer is null, otherwise 0.
int utf8_utf16_strncpy(char16_t **destination, const char *source, size_t count);
int utf16_utf8_strncpy(char **destination, const char16_t *source, size_t count);
inline int utf8_utf16_strcpy(char16_t **destination, const char *source) {
  return utf8_utf16_strncpy(destination, source, SIZE_MAX);
}
inline int utf16_utf8_strcpy(char **destination, const char16_t *source) {
  return utf16_utf8_strncpy(destination, source, SIZE_MAX);
}
// Returns the converted string on the heap, with space for appending `more` bytes, or null if memory is exhausted.
char *utf16_utf8_strdup(const char16_t *source, size_t more = 0);
// Converts exactly `size` units without terminating; returns the end of the output.
u8 *utf16_to_utf8(u8 *destination, const char16_t *source, size_t size);

size_t utf16_strnlen(const char16_t *source, size_t count);
// Lengths are in 16-bit units. u16_strsize() returns bytes, including the terminator.
size_t u16_strnlen(const char16_t *text, size_t count);
inline size_t u16_strlen(const char16_t *text) { return u16_strnlen(text, SIZE_MAX); }
size_t u16_strsize(const void *text);
char16_t *u16_strcpy(char16_t *destination, const char16_t *source);
char16_t *u16_strdup(const void *source);
// `count` is the size of the destination in units. Returns the size needed, including the terminator.
size_t u16_strlcat(char16_t *destination, const char16_t *source, size_t count);
int u16_strncmp(const char16_t *a, const char16_t *b, size_t count);
inline int u16_strcmp(const char16_t *a, const char16_t *b) { return u16_strncmp(a, b, SIZE_MAX); }
int u16_strcasecmp(const char16_t *a, const char16_t *b);

s32 utf_to_lower(s32 code);
s32 utf_to_upper(s32 code);
// Replaces a code point by its byte in the code page. If there is none, stores '?' and returns -ENOENT.
int utf_to_cp(s32 *code, const u16 *codepage);
extern const u16 codepage_437[128];

}  // namespace tarn
