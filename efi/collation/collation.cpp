// Comparing strings, matching file name patterns and converting FAT names, for applications.
#include "efi/collation/collation.h"

#include <cstring>

#include "common/text/charset.h"
#include "efi/core/bracket.h"

namespace tarn {
namespace {

ptrdiff_t efi_stri_coll(efi_unicode_collation_protocol *, char16_t *s1, char16_t *s2) {
  for (; *s1 || *s2; s1++, s2++) {
    s32 a = utf_to_upper(*s1), b = utf_to_upper(*s2);
    if (a != b) return a < b ? -1 : 1;
  }
  return 0;
}

s32 next_lower(const char16_t **text) { return utf_to_lower(utf16_get(text)); }

// Whether `c` is in the set of characters that follows "[". Moves `*pattern` past the "]", or sets it to null if the
// set is malformed.
bool in_set(s32 c, const char16_t **pattern) {
  s32 first = next_lower(pattern);
  if (first == ']' || !first) return *pattern = nullptr, false;
  const char16_t *behind = *pattern;
  if (next_lower(&behind) == '-') {
    s32 last = next_lower(&behind);
    *pattern = next_lower(&behind) == ']' ? behind : nullptr;
    return c >= first && c <= last;
  }
  bool found = false;
  for (s32 member = first; member != ']'; member = next_lower(pattern)) {
    if (member <= 0) return *pattern = nullptr, false;
    found |= member == c;
  }
  return found;
}

// After a mismatch, only the last "*" has to be retried, with one more character.
bool metai_match(const char16_t *string, const char16_t *pattern) {
  const char16_t *retry_string = nullptr, *retry_pattern = nullptr;
  while (*string || *pattern) {
    const char16_t *rest = string, *rule = pattern;
    s32 c = next_lower(&rest), p = next_lower(&rule);
    if (c && p == '*') {
      retry_string = string;
      retry_pattern = pattern = rule;
      continue;
    }
    bool fits = c && p && (p == '[' ? in_set(c, &rule) : p == '?' || p == c);
    if (fits && rule) {
      string = rest;
      pattern = rule;
      continue;
    }
    if (!retry_string || !*retry_string) return false;
    utf16_get(&retry_string);
    string = retry_string;
    pattern = retry_pattern;
  }
  return true;
}

bool efi_metai_match(efi_unicode_collation_protocol *, const char16_t *string, const char16_t *pattern) {
  return metai_match(string, pattern);
}

void efi_str_lwr(efi_unicode_collation_protocol *, char16_t *string) {
  for (; *string; string++) *string = char16_t(utf_to_lower(*string));
}
void efi_str_upr(efi_unicode_collation_protocol *, char16_t *string) {
  for (; *string; string++) *string = char16_t(utf_to_upper(*string));
}

void efi_fat_to_str(efi_unicode_collation_protocol *, size_t fat_size, char *fat, char16_t *string) {
  size_t i = 0;
  for (; i < fat_size && fat[i]; i++) string[i] = u8(fat[i]) < 0x80 ? fat[i] : codepage_437[u8(fat[i]) - 0x80];
  string[i] = 0;
}

constexpr char illegal[] = "+,<=>:;\"/\\|?*[]\x7f";

bool efi_str_to_fat(efi_unicode_collation_protocol *, const char16_t *string, size_t fat_size, char *fat) {
  bool replaced = false;
  for (size_t i = 0; i < fat_size;) {
    s32 code = utf16_get(&string);
    if (code == ' ' || code == '.') continue;
    code = utf_to_upper(code);
    bool known = !utf_to_cp(&code, codepage_437);
    if (!known || (code && (code < ' ' || strchr(illegal, code)))) {
      replaced = true;
      code = '_';
    }
    fat[i++] = char(code);
    if (!code) break;
  }
  return replaced;
}

}  // namespace

constinit const efi_unicode_collation_protocol efi_unicode_collation_protocol2 = {
    efi_service<efi_stri_coll>,
    efi_service<efi_metai_match>,
    efi_service<efi_str_lwr>,
    efi_service<efi_str_upr>,
    efi_service<efi_fat_to_str>,
    efi_service<efi_str_to_fat>,
    "en",
};

}  // namespace tarn
