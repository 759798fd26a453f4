// The C library's string functions. Its headers are not included: they declare some of these with C++ overloads.
#include "lib/types.h"

#pragma GCC optimize("no-tree-loop-distribute-patterns")

using tarn::u8;

extern "C" {

size_t strlen(const char *text) noexcept;
size_t strnlen(const char *text, size_t limit) noexcept;
void *memcpy(void *to, const void *from, size_t size) noexcept;

int strncmp(const char *a, const char *b, size_t limit) noexcept {
  for (; limit; ++a, ++b, --limit) {
    if (*a != *b || !*a) return u8(*a) - u8(*b);
  }
  return 0;
}

int strcmp(const char *a, const char *b) noexcept {
  for (; *a == *b && *a; ++a, ++b) {
  }
  return u8(*a) - u8(*b);
}

// Latin-1 capital letters are converted, too.
static int fold(char c) {
  u8 byte = u8(c);
  bool capital = (byte >= 'A' && byte <= 'Z') || (byte >= 0xc0 && byte <= 0xde && byte != 0xd7);
  return capital ? byte + 32 : byte;
}

int strncasecmp(const char *a, const char *b, size_t limit) noexcept {
  for (; limit; ++a, ++b, --limit) {
    if (int difference = fold(*a) - fold(*b); difference || !*a) return difference;
  }
  return 0;
}

int strcasecmp(const char *a, const char *b) noexcept { return strncasecmp(a, b, SIZE_MAX); }

char *strchr(const char *text, int wanted) noexcept {
  for (;; ++text) {
    if (*text == char(wanted)) return const_cast<char *>(text);
    if (!*text) return nullptr;
  }
}

char *strchrnul(const char *text, int wanted) noexcept {
  while (*text && *text != char(wanted)) ++text;
  return const_cast<char *>(text);
}

char *strrchr(const char *text, int wanted) noexcept {
  const char *found = nullptr;
  for (;; ++text) {
    if (*text == char(wanted)) found = text;
    if (!*text) return const_cast<char *>(found);
  }
}

char *strcpy(char *to, const char *from) noexcept {
  memcpy(to, from, strlen(from) + 1);
  return to;
}

// The compiler replaces strcpy and strlen of the same string by this.
char *stpcpy(char *to, const char *from) noexcept {
  size_t length = strlen(from);
  memcpy(to, from, length + 1);
  return to + length;
}

char *strncpy(char *to, const char *from, size_t size) noexcept {
  for (size_t i = 0; i < size; ++i) {
    to[i] = *from;
    if (*from) ++from;
  }
  return to;
}

char *strcat(char *to, const char *from) noexcept {
  strcpy(to + strlen(to), from);
  return to;
}

char *strncat(char *to, const char *from, size_t limit) noexcept {
  size_t length = strnlen(from, limit);
  char *end = to + strlen(to);
  memcpy(end, from, length);
  end[length] = 0;
  return to;
}

char *strstr(const char *text, const char *wanted) noexcept {
  size_t length = strlen(wanted);
  for (;; ++text) {
    if (!strncmp(text, wanted, length)) return const_cast<char *>(text);
    if (!*text) return nullptr;
  }
}

size_t strspn(const char *text, const char *accepted) noexcept {
  size_t length = 0;
  while (text[length] && strchr(accepted, text[length])) ++length;
  return length;
}

size_t strcspn(const char *text, const char *rejected) noexcept {
  size_t length = 0;
  while (!strchr(rejected, text[length])) ++length;
  return length;
}

char *strpbrk(const char *text, const char *wanted) noexcept {
  text += strcspn(text, wanted);
  return *text ? const_cast<char *>(text) : nullptr;
}

char *strsep(char **text, const char *delimiters) noexcept {
  char *token = *text;
  if (!token) return nullptr;
  *text = strpbrk(token, delimiters);
  if (*text) *(*text)++ = 0;
  return token;
}

char *strtok_r(char *text, const char *delimiters, char **rest) noexcept {
  if (!text) text = *rest;
  if (!text) return nullptr;
  text += strspn(text, delimiters);
  if (!*text) {
    *rest = nullptr;
    return nullptr;
  }
  *rest = text;
  return strsep(rest, delimiters);
}

char *strtok(char *text, const char *delimiters) noexcept {
  static char *rest;
  return strtok_r(text, delimiters, &rest);
}

}  // extern "C"
