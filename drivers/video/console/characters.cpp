// Converts UTF-8 text to the glyphs of a font whose characters are in the order of code page 437.
#include <utility>

#include "common/text/charset.h"
#include "drivers/video/console/vidconsole.h"

namespace tarn {
namespace {

// The symbols that code page 437 has for the bytes 0x01 to 0x1f.
constexpr u16 kPictures[] = {0x263a, 0x263b, 0x2665, 0x2666, 0x2663, 0x2660, 0x2022, 0x25d8, 0x25cb, 0x25d9, 0x2642,
                             0x2640, 0x266a, 0x266b, 0x263c, 0x25ba, 0x25c4, 0x2195, 0x203c, 0x00b6, 0x00a7, 0x25ac,
                             0x21a8, 0x2191, 0x2193, 0x2192, 0x2190, 0x221f, 0x2194, 0x25b2, 0x25bc};
constexpr s32 kHouse = 0x2302;

// Returns '?' for a character that the font doesn't have.
char glyph_of(s32 code) {
  if (code == kHouse) return 0x7f;
  for (size_t i = 0; i < std::size(kPictures); i++)
    if (kPictures[i] == code) return char(i + 1);
  utf_to_cp(&code, codepage_437);
  return char(code);
}

// Returns the length of the UTF-8 character that starts with this byte, or 1 if none does.
size_t length_of_character(u8 first) {
  if (first < 0xc2 || first > 0xf4) return 1;
  return first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
}

}  // namespace

bool Characters::takes(char byte) const { return length_ ? (byte & 0xc0) == 0x80 : length_of_character(u8(byte)) > 1; }

std::string_view Characters::add(char byte) {
  bytes_[length_++] = byte;
  if (length_ < length_of_character(u8(bytes_[0]))) return {};
  const char *text = bytes_;
  s32 code = utf8_get(&text);
  if (code < 0) return give_up();
  length_ = 0;
  bytes_[0] = glyph_of(code);
  return {bytes_, 1};
}

std::string_view Characters::give_up() { return {bytes_, std::exchange(length_, 0)}; }

}  // namespace tarn
