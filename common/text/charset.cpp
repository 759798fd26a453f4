// Strings in UTF-8 and UTF-16: decoding, conversion and case. Case mappings are stored as runs of neighbouring letters.
#include "common/text/charset.h"

#include <cstring>

#include "common/console/console.h"
#include "common/heap/heap.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// A run of letters that exist in both cases: from one to the next, both codes increase by `step`.
struct CaseRun {
  u16 upper, lower;
  u8 count, step;
};

constexpr CaseRun case_runs[] = {
    {0x00c0, 0x00e0, 23, 1}, {0x00d8, 0x00f8, 7, 1},  {0x0100, 0x0101, 24, 2}, {0x0132, 0x0133, 3, 2},
    {0x0139, 0x013a, 8, 2},  {0x014a, 0x014b, 23, 2}, {0x0178, 0x00ff, 1, 1},  {0x0179, 0x017a, 3, 2},
    {0x0181, 0x0253, 1, 1},  {0x0182, 0x0183, 2, 2},  {0x0186, 0x0254, 1, 1},  {0x0187, 0x0188, 1, 1},
    {0x0189, 0x0256, 2, 1},  {0x018b, 0x018c, 1, 1},  {0x018e, 0x01dd, 1, 1},  {0x018f, 0x0259, 1, 1},
    {0x0190, 0x025b, 1, 1},  {0x0191, 0x0192, 1, 1},  {0x0193, 0x0260, 1, 1},  {0x0194, 0x0263, 1, 1},
    {0x0196, 0x0269, 1, 1},  {0x0197, 0x0268, 1, 1},  {0x0198, 0x0199, 1, 1},  {0x019c, 0x026f, 1, 1},
    {0x019d, 0x0272, 1, 1},  {0x019f, 0x0275, 1, 1},  {0x01a0, 0x01a1, 3, 2},  {0x01a6, 0x0280, 1, 1},
    {0x01a7, 0x01a8, 1, 1},  {0x01a9, 0x0283, 1, 1},  {0x01ac, 0x01ad, 1, 1},  {0x01ae, 0x0288, 1, 1},
    {0x01af, 0x01b0, 1, 1},  {0x01b1, 0x028a, 2, 1},  {0x01b3, 0x01b4, 2, 2},  {0x01b7, 0x0292, 1, 1},
    {0x01b8, 0x01b9, 1, 1},  {0x01bc, 0x01bd, 1, 1},  {0x01c4, 0x01c6, 1, 1},  {0x01c7, 0x01c9, 1, 1},
    {0x01ca, 0x01cc, 1, 1},  {0x01cd, 0x01ce, 8, 2},  {0x01de, 0x01df, 9, 2},  {0x01f1, 0x01f3, 1, 1},
    {0x01f4, 0x01f5, 1, 1},  {0x01f6, 0x0195, 1, 1},  {0x01f7, 0x01bf, 1, 1},  {0x01f8, 0x01f9, 20, 2},
    {0x0220, 0x019e, 1, 1},  {0x0222, 0x0223, 9, 2},  {0x023a, 0x2c65, 1, 1},  {0x023b, 0x023c, 1, 1},
    {0x023d, 0x019a, 1, 1},  {0x023e, 0x2c66, 1, 1},  {0x0241, 0x0242, 1, 1},  {0x0243, 0x0180, 1, 1},
    {0x0244, 0x0289, 1, 1},  {0x0245, 0x028c, 1, 1},  {0x0246, 0x0247, 5, 2},  {0x0370, 0x0371, 2, 2},
    {0x0376, 0x0377, 1, 1},  {0x037f, 0x03f3, 1, 1},  {0x0386, 0x03ac, 1, 1},  {0x0388, 0x03ad, 3, 1},
    {0x038c, 0x03cc, 1, 1},  {0x038e, 0x03cd, 2, 1},  {0x0391, 0x03b1, 17, 1}, {0x03a3, 0x03c3, 9, 1},
    {0x03cf, 0x03d7, 1, 1},  {0x03d8, 0x03d9, 12, 2}, {0x03f7, 0x03f8, 1, 1},  {0x03f9, 0x03f2, 1, 1},
    {0x03fa, 0x03fb, 1, 1},  {0x03fd, 0x037b, 3, 1},  {0x0400, 0x0450, 16, 1}, {0x0410, 0x0430, 32, 1},
    {0x0460, 0x0461, 17, 2}, {0x048a, 0x048b, 27, 2}, {0x04c0, 0x04cf, 1, 1},  {0x04c1, 0x04c2, 7, 2},
    {0x04d0, 0x04d1, 48, 2}, {0x0531, 0x0561, 38, 1}, {0x10a0, 0x2d00, 38, 1}, {0x10c7, 0x2d27, 1, 1},
    {0x10cd, 0x2d2d, 1, 1},  {0x1e00, 0x1e01, 75, 2}, {0x1e9e, 0x00df, 1, 1},  {0x1ea0, 0x1ea1, 48, 2},
    {0x1f08, 0x1f00, 8, 1},  {0x1f18, 0x1f10, 6, 1},  {0x1f28, 0x1f20, 8, 1},  {0x1f38, 0x1f30, 8, 1},
    {0x1f48, 0x1f40, 6, 1},  {0x1f59, 0x1f51, 4, 2},  {0x1f68, 0x1f60, 8, 1},  {0x1fb8, 0x1fb0, 2, 1},
    {0x1fba, 0x1f70, 2, 1},  {0x1fc8, 0x1f72, 4, 1},  {0x1fd8, 0x1fd0, 2, 1},  {0x1fda, 0x1f76, 2, 1},
    {0x1fe8, 0x1fe0, 2, 1},  {0x1fea, 0x1f7a, 2, 1},  {0x1fec, 0x1fe5, 1, 1},  {0x1ff8, 0x1f78, 2, 1},
    {0x1ffa, 0x1f7c, 2, 1},  {0x24b6, 0x24d0, 26, 1}, {0x2c00, 0x2c30, 48, 1}, {0x2c60, 0x2c61, 1, 1},
    {0x2c62, 0x026b, 1, 1},  {0x2c63, 0x1d7d, 1, 1},  {0x2c64, 0x027d, 1, 1},  {0x2c67, 0x2c68, 3, 2},
    {0x2c6d, 0x0251, 1, 1},  {0x2c6e, 0x0271, 1, 1},  {0x2c6f, 0x0250, 1, 1},  {0x2c70, 0x0252, 1, 1},
    {0x2c72, 0x2c73, 1, 1},  {0x2c75, 0x2c76, 1, 1},  {0x2c7e, 0x023f, 2, 1},  {0x2c80, 0x2c81, 50, 2},
    {0x2ceb, 0x2cec, 2, 2},  {0x2cf2, 0x2cf3, 1, 1},  {0xa640, 0xa641, 23, 2}, {0xa680, 0xa681, 14, 2},
    {0xa722, 0xa723, 7, 2},  {0xa732, 0xa733, 31, 2}, {0xa779, 0xa77a, 2, 2},  {0xa77d, 0x1d79, 1, 1},
    {0xa77e, 0xa77f, 5, 2},  {0xa78b, 0xa78c, 1, 1},  {0xa78d, 0x0265, 1, 1},  {0xa790, 0xa791, 2, 2},
    {0xa796, 0xa797, 10, 2}, {0xa7aa, 0x0266, 1, 1},  {0xa7ab, 0x025c, 1, 1},  {0xa7ac, 0x0261, 1, 1},
    {0xa7ad, 0x026c, 1, 1},  {0xa7ae, 0x026a, 1, 1},  {0xa7b0, 0x029e, 1, 1},  {0xa7b1, 0x0287, 1, 1},
    {0xa7b2, 0x029d, 1, 1},  {0xa7b3, 0xab53, 1, 1},  {0xa7b4, 0xa7b5, 3, 2},  {0xff21, 0xff41, 26, 1},
};

// Maps a letter to the other case: `from` and `to` are the first letters of the run in the two cases. Returns 0 if the
// run doesn't contain `code`.
constexpr s32 map_case(const CaseRun &run, s32 code, u16 from, u16 to) {
  s32 distance = code - from;
  bool inside = distance >= 0 && distance < run.count * run.step && distance % run.step == 0;
  return inside ? to + distance : 0;
}

bool is_high_surrogate(s32 unit) { return unit >= 0xd800 && unit <= 0xdbff; }
bool is_low_surrogate(s32 unit) { return unit >= 0xdc00 && unit <= 0xdfff; }
bool is_encodable(s32 code) { return code >= 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff); }

// Decodes one UTF-8 character; `next` gives the next byte.
template <class Next>
s32 decode_utf8(Next next) {
  s32 code = next();
  if (code < 0x80) return code;
  if (code < 0xc2 || code > 0xf4) return -1;
  int following = code < 0xe0 ? 1 : code < 0xf0 ? 2 : 3;
  code &= 0x3f >> following;
  for (int i = 0; i < following; ++i) {
    u8 byte = next();
    if ((byte & 0xc0) != 0x80) return -1;
    code = code << 6 | (byte & 0x3f);
    if (following == 3 && i == 0 && code > 0x10f) return -1;
  }
  return code;
}

size_t utf8_length(s32 code) { return code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4; }

}  // namespace

const u16 codepage_437[128] = {
    0x00c7, 0x00fc, 0x00e9, 0x00e2, 0x00e4, 0x00e0, 0x00e5, 0x00e7, 0x00ea, 0x00eb, 0x00e8, 0x00ef, 0x00ee,
    0x00ec, 0x00c4, 0x00c5, 0x00c9, 0x00e6, 0x00c6, 0x00f4, 0x00f6, 0x00f2, 0x00fb, 0x00f9, 0x00ff, 0x00d6,
    0x00dc, 0x00a2, 0x00a3, 0x00a5, 0x20a7, 0x0192, 0x00e1, 0x00ed, 0x00f3, 0x00fa, 0x00f1, 0x00d1, 0x00aa,
    0x00ba, 0x00bf, 0x2310, 0x00ac, 0x00bd, 0x00bc, 0x00a1, 0x00ab, 0x00bb, 0x2591, 0x2592, 0x2593, 0x2502,
    0x2524, 0x2561, 0x2562, 0x2556, 0x2555, 0x2563, 0x2551, 0x2557, 0x255d, 0x255c, 0x255b, 0x2510, 0x2514,
    0x2534, 0x252c, 0x251c, 0x2500, 0x253c, 0x255e, 0x255f, 0x255a, 0x2554, 0x2569, 0x2566, 0x2560, 0x2550,
    0x256c, 0x2567, 0x2568, 0x2564, 0x2565, 0x2559, 0x2558, 0x2552, 0x2553, 0x256b, 0x256a, 0x2518, 0x250c,
    0x2588, 0x2584, 0x258c, 0x2590, 0x2580, 0x03b1, 0x00df, 0x0393, 0x03c0, 0x03a3, 0x03c3, 0x00b5, 0x03c4,
    0x03a6, 0x0398, 0x03a9, 0x03b4, 0x221e, 0x03c6, 0x03b5, 0x2229, 0x2261, 0x00b1, 0x2265, 0x2264, 0x2320,
    0x2321, 0x00f7, 0x2248, 0x00b0, 0x2219, 0x00b7, 0x221a, 0x207f, 0x00b2, 0x25a0, 0x00a0};

s32 utf8_get(const char **source) {
  return decode_utf8([source] {
    u8 byte = u8(**source);
    if (byte) ++*source;
    return byte;
  });
}

size_t utf8_whole_length(std::string_view text) {
  size_t start = text.size();  // of the last character
  while (start && (text[start - 1] & 0xc0) == 0x80) --start;
  if (!start) return text.size();
  u8 first = text[--start];
  size_t length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1;
  return text.size() - start < length ? start : text.size();
}

int utf8_put(s32 code, char **destination) {
  if (!destination || !*destination || !is_encodable(code)) return -1;
  size_t length = utf8_length(code);
  static constexpr u8 lead[] = {0, 0, 0xc0, 0xe0, 0xf0};
  char *to = *destination;
  for (size_t i = length - 1; i; --i, code >>= 6) to[i] = char(0x80 | (code & 0x3f));
  to[0] = char(lead[length] | code);
  *destination += length;
  return 0;
}

s32 utf16_get(const char16_t **source) {
  if (!source || !*source) return -1;
  s32 code = **source;
  if (!code) return 0;
  ++*source;
  if (is_low_surrogate(code)) return -1;
  if (!is_high_surrogate(code)) return code;
  s32 low = **source;
  if (!low) return -1;
  ++*source;
  return is_low_surrogate(low) ? 0x10000 + ((code & 0x3ff) << 10 | (low & 0x3ff)) : -1;
}

int utf16_put(s32 code, char16_t **destination) {
  if (!destination || !*destination || !is_encodable(code)) return -1;
  if (code > 0xffff) {
    code -= 0x10000;
    *(*destination)++ = char16_t(0xd800 | code >> 10);
    code = 0xdc00 | (code & 0x3ff);
  }
  *(*destination)++ = char16_t(code);
  return 0;
}

int console_read_unicode(s32 *code) {
  constexpr ulong kPatienceUs = 10'000;
  while (tstc()) {
    // Waits only briefly for the rest of a character: noise on the line can look like the start of one.
    s32 typed = decode_utf8([] { return u8(term_get_char(kPatienceUs).value_or(0)); });
    if (typed > 0) {
      *code = typed;
      return 0;
    }
  }
  return 1;
}

size_t utf8_utf16_strnlen(const char *source, size_t count) {
  size_t length = 0;
  for (; count; --count) {
    s32 code = utf8_get(&source);
    if (!code) break;
    length += code > 0xffff ? 2 : 1;
  }
  return length;
}

int utf8_utf16_strncpy(char16_t **destination, const char *source, size_t count) {
  if (!source || !destination || !*destination) return -1;
  for (; count; --count) {
    s32 code = utf8_get(&source);
    if (!code) break;
    if (utf16_put(code, destination)) utf16_put('?', destination);
  }
  **destination = 0;
  return 0;
}

size_t utf16_strnlen(const char16_t *source, size_t count) {
  size_t length = 0;
  while (length < count && utf16_get(&source)) ++length;
  return length;
}

size_t utf16_utf8_strnlen(const char16_t *source, size_t count) {
  size_t length = 0;
  for (; count; --count) {
    s32 code = utf16_get(&source);
    if (!code) break;
    length += utf8_length(code);
  }
  return length;
}

int utf16_utf8_strncpy(char **destination, const char16_t *source, size_t count) {
  if (!source || !destination || !*destination) return -1;
  for (; count; --count) {
    s32 code = utf16_get(&source);
    if (!code) break;
    if (utf8_put(code, destination)) utf8_put('?', destination);
  }
  **destination = 0;
  return 0;
}

char *utf16_utf8_strdup(const char16_t *source, size_t more) {
  auto *text = static_cast<char *>(calloc(1, utf16_utf8_strnlen(source, SIZE_MAX) + more + 1));
  char *end = text;
  if (text) utf16_utf8_strcpy(&end, source);
  return text;
}

u8 *utf16_to_utf8(u8 *destination, const char16_t *source, size_t size) {
  char *to = reinterpret_cast<char *>(destination);
  s32 high = 0;
  for (; size; --size) {
    s32 unit = *source++;
    if (high) {
      s32 pair = 0x10000 + ((high & 0x3ff) << 10 | (unit & 0x3ff));
      high = 0;
      if (is_low_surrogate(unit)) {
        utf8_put(pair, &to);
        continue;
      }
      utf8_put('?', &to);
    }
    if (is_high_surrogate(unit)) high = unit;
    else utf8_put(is_low_surrogate(unit) ? '?' : unit, &to);
  }
  return reinterpret_cast<u8 *>(to);
}

size_t u16_strnlen(const char16_t *text, size_t count) {
  size_t length = 0;
  while (length < count && text[length]) ++length;
  return length;
}

size_t u16_strsize(const void *text) { return (u16_strlen(static_cast<const char16_t *>(text)) + 1) * 2; }

char16_t *u16_strcpy(char16_t *destination, const char16_t *source) {
  memcpy(destination, source, u16_strsize(source));
  return destination;
}

char16_t *u16_strdup(const void *source) {
  if (!source) return nullptr;
  size_t size = u16_strsize(source);
  void *copy = malloc(size);
  if (copy) memcpy(copy, source, size);
  return static_cast<char16_t *>(copy);
}

size_t u16_strlcat(char16_t *destination, const char16_t *source, size_t count) {
  size_t used = u16_strlen(destination), added = u16_strlen(source);
  if (used < count) {
    size_t stored = added < count - used ? added : count - used - 1;
    memcpy(destination + used, source, stored * 2);
    destination[used + stored] = 0;
  }
  return used + added + 1;
}

int u16_strncmp(const char16_t *a, const char16_t *b, size_t count) {
  for (; count; ++a, ++b, --count) {
    if (*a != *b || !*a) return *a - *b;
  }
  return 0;
}

int u16_strcasecmp(const char16_t *a, const char16_t *b) {
  for (;;) {
    s32 code = utf_to_upper(utf16_get(&a));
    s32 difference = code - utf_to_upper(utf16_get(&b));
    if (difference || code <= 0) return difference;
  }
}

s32 utf_to_lower(s32 code) {
  if (code < 128) return code >= 'A' && code <= 'Z' ? code + 32 : code;
  for (const CaseRun &run : case_runs) {
    if (s32 lower = map_case(run, code, run.upper, run.lower)) return lower;
  }
  return code;
}

s32 utf_to_upper(s32 code) {
  if (code < 128) return code >= 'a' && code <= 'z' ? code - 32 : code;
  for (const CaseRun &run : case_runs) {
    if (s32 upper = map_case(run, code, run.lower, run.upper)) return upper;
  }
  return code;
}

int utf_to_cp(s32 *code, const u16 *codepage) {
  if (*code < 128) return 0;
  for (int i = 0; i < 128; ++i) {
    if (codepage[i] == *code) {
      *code = 128 + i;
      return 0;
    }
  }
  *code = '?';
  return -ENOENT;
}

}  // namespace tarn
