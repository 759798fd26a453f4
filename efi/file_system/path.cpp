/*
 * Translates names between UTF-16 and a file system's own encoding, and turns an application's
 * path into a normalized absolute one. resolve_path() joins parent and name in a scratch buffer,
 * with from_utf16() doing the conversion, and then rebuilds the path one component at a time. In
 * the result each component has a slash before it and none follows the last, which both the
 * handling of ".." and path_basename() build on. Callers of to_utf16() must provide the room
 * themselves, which they measure with utf16_length().
 */
#include "efi/file_system/path.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/text/charset.h"

namespace tarn {

size_t utf16_length(const char *name, NameForm form) {
  // Counted in UTF-16 units without the terminator. In Latin-1 each byte becomes one unit.
  return form == NameForm::latin1 ? strlen(name) : utf8_utf16_strnlen(name, SIZE_MAX);
}

void to_utf16(char16_t *to, const char *name, NameForm form) {
  // The cast to u8 prevents sign extension where char is signed: byte 0xe9 must become 0x00e9, not
  // 0xffe9. std::transform returns the end of the output, where the terminator goes.
  if (form == NameForm::latin1) *std::transform(name, name + strlen(name), to, [](char c) { return u8(c); }) = 0;
  else utf8_utf16_strcpy(&to, name);
}

void from_utf16(char **end, const char16_t *name, NameForm form) {
  const char16_t *name_end = name + u16_strlen(name);
  if (form == NameForm::utf8 || std::any_of(name, name_end, [](char16_t c) { return c > 0xff; })) {
    utf16_utf8_strcpy(end, name);
  } else {
    *end = std::transform(name, name_end, *end, [](char16_t c) { return char(c); });
    **end = 0;
  }
}

// Resolved component by component, so that names that merely start with dots are kept.
HeapPtr<char> resolve_path(const char *parent, const char16_t *name, NameForm form) {
  // A leading backslash makes the name absolute, so the parent is dropped.
  if (*name == '\\') parent = "";
  size_t parent_length = strlen(parent), name_length = utf16_utf8_strnlen(name, SIZE_MAX);
  auto given = HeapPtr<char>::zeroed(parent_length + 1 + name_length + 1);
  // One byte more than `given`, because a parent without a leading slash gains one: "a" and "b"
  // are joined to "a/b" but result in "/a/b".
  auto result = HeapPtr<char>::zeroed(parent_length + 1 + name_length + 2);
  if (!given || !result) return {};
  char *end = given.get() + parent_length;
  memcpy(given.get(), parent, parent_length);
  *end++ = '/';
  from_utf16(&end, name, form);
  // `end` is now at the terminator, so the parent's part is covered as well as the name.
  std::replace(given.get(), end, '\\', '/');

  size_t length = 0;
  // For example, "/efi/boot" and "..\.\a.efi" are joined to "/efi/boot/.././a.efi" and result in
  // "/efi/a.efi".
  for (std::string_view rest{given.get()}; !rest.empty();) {
    size_t size = std::min(rest.find('/'), rest.size());
    std::string_view component = rest.substr(0, size);
    // Skips the slash too, except after the last component, which has none.
    rest.remove_prefix(std::min(size + 1, rest.size()));
    if (component.empty() || component == ".") continue;
    if (component == "..") {
      if (!length) return {};
      // Cuts off the last component with its slash: "/efi/boot" goes from length 9 to 4, which
      // leaves "/efi". The loop ends because each stored component starts with a slash.
      while (result[--length] != '/') {
      }
      continue;
    }
    result[length++] = '/';
    length += component.copy(&result[length], component.size());
  }
  // Needed although the buffer was zeroed: a component removed by ".." may have left its bytes
  // here.
  result[length] = '\0';
  return result;
}

// The result points into `path` and is valid only as long as that is. The root gives an empty
// name.
const char *path_basename(const char *path) {
  const char *slash = strrchr(path, '/');
  return slash ? slash + 1 : path;
}

}  // namespace tarn
