#include "efi/file_system/path.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/text/charset.h"

namespace tarn {

// Component by component, so that names which merely begin with dots stay.
HeapPtr<char> resolve_path(const char *parent, const char16_t *name) {
  if (*name == '\\') parent = "";
  size_t parent_length = strlen(parent), name_length = utf16_utf8_strnlen(name, SIZE_MAX);
  auto given = HeapPtr<char>::zeroed(parent_length + 1 + name_length + 1);
  auto result = HeapPtr<char>::zeroed(parent_length + 1 + name_length + 2);
  if (!given || !result) return {};
  char *end = given.get() + parent_length;
  memcpy(given.get(), parent, parent_length);
  *end++ = '/';
  utf16_utf8_strcpy(&end, name);
  std::replace(given.get(), end, '\\', '/');

  size_t length = 0;
  for (std::string_view rest{given.get()}; !rest.empty();) {
    size_t size = std::min(rest.find('/'), rest.size());
    std::string_view component = rest.substr(0, size);
    rest.remove_prefix(std::min(size + 1, rest.size()));
    if (component.empty() || component == ".") continue;
    if (component == "..") {
      if (!length) return {};
      while (result[--length] != '/') {
      }
      continue;
    }
    result[length++] = '/';
    length += component.copy(&result[length], component.size());
  }
  result[length] = '\0';
  return result;
}

const char *path_basename(const char *path) {
  const char *slash = strrchr(path, '/');
  return slash ? slash + 1 : path;
}

}  // namespace tarn
