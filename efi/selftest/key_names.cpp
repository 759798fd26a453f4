// The names of keys.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

struct KeyName {
  u16 code;
  const char16_t *name;
};

// Characters below the space, which can't be shown between quotes.
constexpr KeyName kControlCharacters[] = {{0, u"Null"}, {8, u"BS"}, {9, u"TAB"}, {10, u"LF"}, {13, u"CR"}};

// The codes have gaps, such as the one from 0x17 to 0x68, so the table is searched and not
// indexed.
constexpr KeyName kScanCodes[] = {
    {0x00, u"Null"},
    {0x01, u"Up"},
    {0x02, u"Down"},
    {0x03, u"Right"},
    {0x04, u"Left"},
    {0x05, u"Home"},
    {0x06, u"End"},
    {0x07, u"Insert"},
    {0x08, u"Delete"},
    {0x09, u"Page Up"},
    {0x0a, u"Page Down"},
    {0x0b, u"FN 1"},
    {0x0c, u"FN 2"},
    {0x0d, u"FN 3"},
    {0x0e, u"FN 4"},
    {0x0f, u"FN 5"},
    {0x10, u"FN 6"},
    {0x11, u"FN 7"},
    {0x12, u"FN 8"},
    {0x13, u"FN 9"},
    {0x14, u"FN 10"},
    {0x15, u"FN 11"},
    {0x16, u"FN 12"},
    {0x17, u"Escape"},
    {0x68, u"FN 13"},
    {0x69, u"FN 14"},
    {0x6a, u"FN 15"},
    {0x6b, u"FN 16"},
    {0x6c, u"FN 17"},
    {0x6d, u"FN 18"},
    {0x6e, u"FN 19"},
    {0x6f, u"FN 20"},
    {0x70, u"FN 21"},
    {0x71, u"FN 22"},
    {0x72, u"FN 23"},
    {0x73, u"FN 24"},
    {0x7f, u"Mute"},
    {0x80, u"Volume Up"},
    {0x81, u"Volume Down"},
    {0x100, u"Brightness Up"},
    {0x101, u"Brightness Down"},
    {0x102, u"Suspend"},
    {0x103, u"Hibernate"},
    {0x104, u"Toggle Display"},
    {0x105, u"Recovery"},
    {0x106, u"Reject"},
};

// Returns a fixed string and never null, so the result can be printed without a check.
const char16_t *find_name(std::span<const KeyName> names, u16 code) {
  for (const KeyName &entry : names) {
    if (entry.code == code) return entry.name;
  }
  return u"unknown";
}

}  // namespace

// Code 9 gives "TAB", code 7 gives "unknown" and code 0x41 gives "'A'", quotes included. A
// printable character is returned in a static buffer that the next such call overwrites, so use
// the result before translating another one.
const char16_t *efi_st_translate_char(u16 code) {
  static char16_t text[] = u"' '";
  if (code < ' ') return find_name(kControlCharacters, code);
  // Replaces the space between the quotes. The terminator stays in place.
  text[1] = code;
  return text;
}

const char16_t *efi_st_translate_code(u16 code) { return find_name(kScanCodes, code); }

}  // namespace tarn
