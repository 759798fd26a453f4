// String functions with a bounded destination, and trimming.
#include "lib/text/text.h"

#include <cctype>
#include <cstring>

namespace tarn {

size_t strlcpy(char *destination, const char *source, size_t size) {
  size_t length = strlen(source);
  if (size) {
    size_t stored = length < size ? length : size - 1;
    memcpy(destination, source, stored);
    destination[stored] = 0;
  }
  return length;
}

size_t strlcat(char *destination, const char *source, size_t size) {
  size_t length = strnlen(destination, size);
  return length + strlcpy(destination + length, source, size - length);
}

char *strim(char *text) {
  size_t length = strlen(text);
  while (length && std::isspace(u8(text[length - 1]))) text[--length] = 0;
  while (std::isspace(u8(*text))) ++text;
  return text;
}

}  // namespace tarn
