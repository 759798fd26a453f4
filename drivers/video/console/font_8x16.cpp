// The font of the text console: 8x16 pixels, 256 characters in the order of PC terminals (code page 437). Only basic
// shapes are stored here; accented letters, box-drawing characters and blocks are generated at compile time.
#include <array>
#include <string_view>

#include "drivers/video/console/font.h"

namespace tarn {
namespace {

// Builds a bitmap font during compilation and hands it out through fonts(). The glyphs lie in one
// array, 16 bytes per character and one byte per line, so line n of character c is byte c * 16 +
// n. draw_all() starts from blank glyphs and runs four passes over them: stored shapes, accented
// letters, box-drawing characters, blocks. The order matters, because the accented letters and two
// of the block characters are derived from shapes that must already be there.
constexpr int kHeight = 16, kCharacters = 256;
using Glyphs = std::array<u8, kCharacters * kHeight>;

struct Shape {
  u8 character, top;       // the line on which it begins
  std::string_view lines;  // two hexadecimal digits each, the leftmost pixel first
};
// clang-format off
constexpr Shape kShapes[] = {
    {0x01, 3, "7C 82 AA 82 AA 92 82 7C"},
    {0x02, 3, "7C FE D6 FE D6 EE FE 7C"},
    {0x03, 4, "6C FE FE FE 7C 38 10"},
    {0x04, 4, "10 38 7C FE 7C 38 10"},
    {0x05, 3, "38 38 D6 FE D6 10 38"},
    {0x06, 3, "10 38 7C FE FE 54 10 38"},
    {0x07, 7, "18 3C 3C 18"},
    {0x09, 5, "3C 66 42 42 66 3C"},
    {0x0b, 3, "1E 06 0A 78 CC CC CC 78"},
    {0x0c, 3, "3C 66 66 66 3C 18 7E 18 18"},
    {0x0d, 3, "3E 32 3E 30 30 70 F0 60"},
    {0x0e, 3, "7E 66 7E 66 66 66 EE CC"},
    {0x0f, 3, "10 D6 38 EE 38 D6 10"},
    {0x10, 4, "C0 F0 FC FF FC F0 C0"},
    {0x11, 4, "03 0F 3F FF 3F 0F 03"},
    {0x12, 2, "18 3C 7E 18 18 18 18 7E 3C 18"},
    {0x13, 2, "66 66 66 66 66 66 66 00 66 66"},
    {0x14, 2, "7E DA DA DA 7A 1A 1A 1A 1A 1A"},
    {0x15, 2, "7C C6 60 38 6C C6 6C 38 0C C6 7C"},
    {0x16, 9, "FE FE FE"},
    {0x17, 2, "18 3C 7E 18 18 18 7E 3C 18 7E"},
    {0x18, 2, "18 3C 7E 18 18 18 18 18 18 18"},
    {0x19, 2, "18 18 18 18 18 18 18 7E 3C 18"},
    {0x1a, 5, "18 0C FE FE 0C 18"},
    {0x1b, 5, "30 60 FE FE 60 30"},
    {0x1c, 6, "C0 C0 C0 FE"},
    {0x1d, 5, "24 66 FF FF 66 24"},
    {0x1e, 5, "10 10 38 38 7C 7C FE"},
    {0x1f, 5, "FE 7C 7C 38 38 10 10"},
    {'!', 2, "18 18 18 18 18 18 18 00 18 18"},
    {'"', 2, "66 66 66 66"},
    {'#', 3, "6C 6C FE 6C 6C 6C FE 6C 6C"},
    {'$', 1, "10 7C D6 D0 D0 7C 16 16 D6 7C 10"},
    {'%', 2, "62 94 94 68 10 10 2C 52 52 8C"},
    {'&', 2, "38 6C 6C 38 70 DA CE CC CE 7A"},
    {'\'', 2, "18 18 18 18"},
    {'(', 2, "0C 18 18 30 30 30 30 18 18 0C"},
    {')', 2, "30 18 18 0C 0C 0C 0C 18 18 30"},
    {'*', 4, "10 D6 7C 38 7C D6 10"},
    {'+', 5, "18 18 18 7E 18 18 18"},
    {',', 10, "18 18 18 30"},
    {'-', 8, "7E"},
    {'.', 10, "18 18"},
    {'/', 2, "06 06 0C 0C 18 18 30 30 60 60"},
    {'0', 2, "7C C6 C6 CE DE F6 E6 C6 C6 7C"},
    {'1', 2, "18 38 78 18 18 18 18 18 18 7E"},
    {'2', 2, "7C C6 06 06 0C 18 30 60 C0 FE"},
    {'3', 2, "7C C6 06 06 3C 06 06 06 C6 7C"},
    {'4', 2, "0C 1C 2C 4C CC CC FE 0C 0C 0C"},
    {'5', 2, "FE C0 C0 C0 FC 06 06 06 C6 7C"},
    {'6', 2, "3C 60 C0 C0 FC C6 C6 C6 C6 7C"},
    {'7', 2, "FE 06 06 0C 0C 18 18 30 30 30"},
    {'8', 2, "7C C6 C6 C6 7C C6 C6 C6 C6 7C"},
    {'9', 2, "7C C6 C6 C6 C6 7E 06 06 0C 78"},
    {':', 5, "18 18 00 00 00 18 18"},
    {';', 5, "18 18 00 00 00 18 18 18 30"},
    {'<', 4, "06 0C 18 30 30 18 0C 06"},
    {'=', 6, "7E 00 00 7E"},
    {'>', 4, "60 30 18 0C 0C 18 30 60"},
    {'?', 2, "7C C6 06 06 0C 18 18 00 18 18"},
    {'@', 3, "7C C6 C6 DE D6 D6 DE C0 7C"},
    {'A', 2, "38 6C C6 C6 C6 FE C6 C6 C6 C6"},
    {'B', 2, "FC C6 C6 C6 FC C6 C6 C6 C6 FC"},
    {'C', 2, "7C C6 C0 C0 C0 C0 C0 C0 C6 7C"},
    {'D', 2, "F8 CC C6 C6 C6 C6 C6 C6 CC F8"},
    {'E', 2, "FE C0 C0 C0 F8 C0 C0 C0 C0 FE"},
    {'F', 2, "FE C0 C0 C0 F8 C0 C0 C0 C0 C0"},
    {'G', 2, "7C C6 C0 C0 C0 CE C6 C6 C6 7E"},
    {'H', 2, "C6 C6 C6 C6 FE C6 C6 C6 C6 C6"},
    {'I', 2, "7E 18 18 18 18 18 18 18 18 7E"},
    {'J', 2, "1E 06 06 06 06 06 06 C6 C6 7C"},
    {'K', 2, "C6 CC CC D8 F0 F0 D8 CC CC C6"},
    {'L', 2, "C0 C0 C0 C0 C0 C0 C0 C0 C0 FE"},
    {'M', 2, "82 C6 EE FE D6 D6 C6 C6 C6 C6"},
    {'N', 2, "C6 E6 E6 F6 F6 DE DE CE CE C6"},
    {'O', 2, "7C C6 C6 C6 C6 C6 C6 C6 C6 7C"},
    {'P', 2, "FC C6 C6 C6 C6 FC C0 C0 C0 C0"},
    {'Q', 2, "7C C6 C6 C6 C6 C6 C6 D6 DE 7C 06"},
    {'R', 2, "FC C6 C6 C6 C6 FC D8 CC C6 C6"},
    {'S', 2, "7C C6 C0 C0 70 1C 06 06 C6 7C"},
    {'T', 2, "7E 18 18 18 18 18 18 18 18 18"},
    {'U', 2, "C6 C6 C6 C6 C6 C6 C6 C6 C6 7C"},
    {'V', 2, "C6 C6 C6 C6 C6 6C 6C 6C 38 10"},
    {'W', 2, "C6 C6 C6 C6 D6 D6 FE EE C6 82"},
    {'X', 2, "C6 C6 6C 6C 38 38 6C 6C C6 C6"},
    {'Y', 2, "66 66 66 66 3C 18 18 18 18 18"},
    {'Z', 2, "FE 06 06 0C 18 30 60 C0 C0 FE"},
    {'[', 2, "3C 30 30 30 30 30 30 30 30 3C"},
    {'\\', 2, "60 60 30 30 18 18 0C 0C 06 06"},
    {']', 2, "3C 0C 0C 0C 0C 0C 0C 0C 0C 3C"},
    {'^', 2, "10 38 6C C6"},
    {'_', 13, "FE"},
    {'`', 1, "30 18 0C"},
    {'a', 5, "7C 06 06 7E C6 CE 76"},
    {'b', 2, "C0 C0 C0 DC E6 C6 C6 C6 E6 DC"},
    {'c', 5, "7C C6 C0 C0 C0 C6 7C"},
    {'d', 2, "06 06 06 76 CE C6 C6 C6 CE 76"},
    {'e', 5, "7C C6 C6 FE C0 C6 7C"},
    {'f', 2, "1E 30 30 7C 30 30 30 30 30 30"},
    {'g', 5, "76 CE C6 C6 C6 CE 76 06 C6 7C"},
    {'h', 2, "C0 C0 C0 DC E6 C6 C6 C6 C6 C6"},
    {'i', 2, "18 18 00 38 18 18 18 18 18 3C"},
    {'j', 2, "0C 0C 00 1C 0C 0C 0C 0C 0C 0C 0C CC 78"},
    {'k', 2, "C0 C0 C0 C6 CC D8 F0 D8 CC C6"},
    {'l', 2, "38 18 18 18 18 18 18 18 18 3C"},
    {'m', 5, "EC FE D6 D6 D6 D6 D6"},
    {'n', 5, "DC E6 C6 C6 C6 C6 C6"},
    {'o', 5, "7C C6 C6 C6 C6 C6 7C"},
    {'p', 5, "DC E6 C6 C6 C6 E6 DC C0 C0 C0"},
    {'q', 5, "76 CE C6 C6 C6 CE 76 06 06 06"},
    {'r', 5, "DC E6 C0 C0 C0 C0 C0"},
    {'s', 5, "7E C0 C0 7C 06 06 FC"},
    {'t', 3, "30 30 7C 30 30 30 30 30 1E"},
    {'u', 5, "C6 C6 C6 C6 C6 CE 76"},
    {'v', 5, "C6 C6 C6 C6 6C 38 10"},
    {'w', 5, "C6 C6 D6 D6 D6 FE 6C"},
    {'x', 5, "C6 C6 6C 38 6C C6 C6"},
    {'y', 5, "C6 C6 C6 C6 C6 CE 76 06 C6 7C"},
    {'z', 5, "FE 06 0C 38 60 C0 FE"},
    {'{', 2, "0E 18 18 18 70 18 18 18 18 0E"},
    {'|', 1, "18 18 18 18 18 18 18 18 18 18 18 18"},
    {'}', 2, "70 18 18 18 0E 18 18 18 18 70"},
    {'~', 6, "72 D6 9C"},
    {0x7f, 5, "10 38 6C C6 C6 FE"},
    {0x91, 5, "6E 1B 1B 7E D8 D8 6E"},
    {0x92, 2, "3E 6C CC CC FE CC CC CC CC CE"},
    {0x9b, 3, "18 7C C6 C0 C0 C6 7C 18 18"},
    {0x9c, 2, "38 6C 60 60 F8 60 60 60 E6 FC"},
    {0x9d, 2, "66 66 66 3C 7E 18 7E 18 18 18"},
    {0x9e, 2, "F8 CC CC F8 C4 CC DE CC CC C6"},
    {0x9f, 2, "0E 1A 18 18 7E 18 18 18 18 18 D8 70"},
    {0xa6, 2, "3C 6C 6C 3E 00 7E"},
    {0xa7, 2, "38 6C 6C 38 00 7C"},
    {0xa8, 2, "18 18 00 18 18 30 60 C0 C6 7C"},
    {0xa9, 7, "FE C0 C0 C0"},
    {0xaa, 7, "FE 06 06 06"},
    {0xab, 2, "60 E6 6C 78 30 60 DC 96 0C 3E"},
    {0xac, 2, "60 E6 6C 78 30 66 CE 9A 3E 06"},
    {0xad, 2, "18 18 00 18 18 18 18 18 18 18"},
    {0xae, 6, "36 6C D8 6C 36"},
    {0xaf, 6, "D8 6C 36 6C D8"},
    {0xe0, 5, "76 DC CC CC CC DC 76"},
    {0xe1, 2, "78 CC CC CC D8 CC C6 C6 C6 CC"},
    {0xe2, 2, "FE C0 C0 C0 C0 C0 C0 C0 C0 C0"},
    {0xe3, 5, "FE 6C 6C 6C 6C 6C 6C"},
    {0xe4, 2, "FE C6 60 30 18 18 30 60 C6 FE"},
    {0xe5, 5, "7E D8 CC CC CC CC 78"},
    {0xe6, 5, "66 66 66 66 66 7C 60 60 C0"},
    {0xe7, 5, "76 DC 18 18 18 18 18"},
    {0xe8, 2, "7E 18 3C 66 66 66 66 3C 18 7E"},
    {0xe9, 2, "38 6C C6 C6 FE C6 C6 C6 6C 38"},
    {0xea, 2, "38 6C C6 C6 C6 C6 6C 6C 6C EE"},
    {0xeb, 2, "1E 30 18 0C 3E 66 66 66 66 3C"},
    {0xec, 6, "7E DB DB 7E"},
    {0xed, 3, "06 7E CE D6 D6 E6 7C C0"},
    {0xee, 3, "1C 30 60 60 7C 60 60 30 1C"},
    {0xef, 3, "7C C6 C6 C6 C6 C6 C6 C6 C6"},
    {0xf0, 5, "FE 00 00 FE 00 00 FE"},
    {0xf1, 4, "18 18 7E 18 18 00 00 7E"},
    {0xf2, 3, "30 18 0C 06 0C 18 30 00 7E"},
    {0xf3, 3, "0C 18 30 60 30 18 0C 00 7E"},
    {0xf4, 2, "0E 1B 1B 18 18 18 18 18 18 18 18 18 18 18"},
    {0xf5, 0, "18 18 18 18 18 18 18 18 D8 D8 D8 70"},
    {0xf6, 5, "18 18 00 7E 00 18 18"},
    {0xf7, 5, "76 DC 00 76 DC"},
    {0xf8, 2, "38 6C 6C 38"},
    {0xf9, 7, "18 18"},
    {0xfa, 7, "18"},
    {0xfb, 2, "0F 0C 0C 0C 0C EC 6C 6C 3C 1C"},
    {0xfc, 2, "D8 6C 6C 6C 6C"},
    {0xfd, 2, "70 98 30 60 F8"},
    {0xfe, 5, "7C 7C 7C 7C 7C 7C"},
};
// clang-format on

struct Accented {
  // The glyph to produce. `letter` needs an entry in kShapes, as its bitmap is copied; `accent` is
  // ',' or a name from kAccents.
  u8 character;
  char letter, accent;
};
constexpr Accented kAccented[] = {
    {0x80, 'C', ','}, {0x81, 'u', ':'},  {0x82, 'e', '\''}, {0x83, 'a', '^'},  {0x84, 'a', ':'},  {0x85, 'a', '`'},
    {0x86, 'a', 'o'}, {0x87, 'c', ','},  {0x88, 'e', '^'},  {0x89, 'e', ':'},  {0x8a, 'e', '`'},  {0x8b, 'i', ':'},
    {0x8c, 'i', '^'}, {0x8d, 'i', '`'},  {0x8e, 'A', ':'},  {0x8f, 'A', 'o'},  {0x90, 'E', '\''}, {0x93, 'o', '^'},
    {0x94, 'o', ':'}, {0x95, 'o', '`'},  {0x96, 'u', '^'},  {0x97, 'u', '`'},  {0x98, 'y', ':'},  {0x99, 'O', ':'},
    {0x9a, 'U', ':'}, {0xa0, 'a', '\''}, {0xa1, 'i', '\''}, {0xa2, 'o', '\''}, {0xa3, 'u', '\''}, {0xa4, 'n', '~'},
    {0xa5, 'N', '~'},
};

struct Accent {
  char name;
  // Stored from the bottom so that the part nearest to the letter survives when there is no room
  // for the third line. A 0 at the end means that the accent is just two lines high.
  std::array<u8, 3> lines;  // from bottom to top; only two fit above capitals
};
constexpr Accent kAccents[] = {
    {'\'', {0x18, 0x0c, 0x06}}, {'`', {0x18, 0x30, 0x60}}, {'^', {0x66, 0x3c, 0x18}},
    {':', {0x6c, 0x6c, 0}},     {'~', {0xdc, 0x76, 0}},    {'o', {0x38, 0x44, 0x38}},
};

// The lines from the centre of a box-drawing character to its edges: 0 none, 1 single, 2 double.
struct Box {
  // A line width for each of the four directions, in this order.
  u8 up, right, down, left;
};
// The table has no character codes: entry n belongs to character 0xb3 + n, and the 40 entries
// reach up to 0xda. Inserting or removing one shifts those after it. Entry 17, {0, 1, 0, 1}, is
// 0xc4, the single horizontal line.
constexpr u8 kFirstBox = 0xb3;
constexpr Box kBoxes[] = {
    {1, 0, 1, 0}, {1, 0, 1, 1}, {1, 0, 1, 2}, {2, 0, 2, 1}, {0, 0, 2, 1}, {0, 0, 1, 2}, {2, 0, 2, 2}, {2, 0, 2, 0},
    {0, 0, 2, 2}, {2, 0, 0, 2}, {2, 0, 0, 1}, {1, 0, 0, 2}, {0, 0, 1, 1}, {1, 1, 0, 0}, {1, 1, 0, 1}, {0, 1, 1, 1},
    {1, 1, 1, 0}, {0, 1, 0, 1}, {1, 1, 1, 1}, {1, 2, 1, 0}, {2, 1, 2, 0}, {2, 2, 0, 0}, {0, 2, 2, 0}, {2, 2, 0, 2},
    {0, 2, 2, 2}, {2, 2, 2, 0}, {0, 2, 0, 2}, {2, 2, 2, 2}, {1, 2, 0, 2}, {2, 1, 0, 1}, {0, 2, 1, 2}, {0, 1, 2, 1},
    {2, 1, 0, 0}, {1, 2, 0, 0}, {0, 2, 1, 0}, {0, 1, 2, 0}, {2, 1, 2, 1}, {1, 2, 1, 2}, {1, 0, 0, 1}, {0, 1, 1, 0},
};

// Expects '0' to '9' or a capital 'A' to 'F', and checks nothing: 'E' is 69 - 65 + 10 = 14.
constexpr u8 hex_digit(char digit) { return u8(digit <= '9' ? digit - '0' : digit - 'A' + 10); }

constexpr void add_shapes(Glyphs &glyphs) {
  for (const Shape &shape : kShapes) {
    // For '-' this is byte 45 * 16 + 8 = 728.
    u8 *line = &glyphs[shape.character * kHeight + shape.top];
    // Steps by three for two digits and a space. The last pair has no space after it, which is
    // fine: "18 18" has 5 characters, so `at` takes the values 0 and 3.
    for (size_t at = 0; at < shape.lines.size(); at += 3)
      *line++ = u8(hex_digit(shape.lines[at]) << 4 | hex_digit(shape.lines[at + 1]));
  }
}

// Copies the plain letter's glyph and then overwrites the lines above or below it with the accent.
// It relies on add_shapes() having drawn the letters.
constexpr void add_accents(Glyphs &glyphs) {
  for (const Accented &accented : kAccented) {
    u8 *glyph = &glyphs[accented.character * kHeight];
    const u8 *letter = &glyphs[u8(accented.letter) * kHeight];
    for (int line = accented.letter == 'i' ? 5 : 0; line < kHeight; line++) glyph[line] = letter[line];
    if (accented.accent == ',') glyph[12] = 0x18, glyph[13] = 0x0c, glyph[14] = 0x38;
    int lowest = accented.letter <= 'Z' ? 1 : 3;
    for (const Accent &accent : kAccents) {
      if (accent.name != accented.accent) continue;
      for (int line = 0; line < 3 && line <= lowest; line++) glyph[lowest - line] = accent.lines[line];
    }
  }
}

// A double line is drawn as a "road": two edges with a gap between them. Where roads meet, their gaps are connected. A
// single line is two pixels wide if it is vertical, and one if it is horizontal. It ends at the near edge of a road
// that crosses the character, unless it continues on the other side.
constexpr int kRoadLeft = 1, kRoadRight = 6, kRoadTop = 6, kRoadBottom = 9, kLine = 7;

// Paints one box-drawing character into a glyph of 16 lines. The glyph must be blank at first,
// because filling adds pixels to those already there. The painter keeps a pointer to it and
// doesn't own it.
class BoxPainter {
 public:
  constexpr BoxPainter(const Box &box, u8 *glyph) : box_{box}, glyph_{glyph} {}

  // The whole roads have to be there before the gaps are cleared; filling and clearing road by
  // road would let the second road cover the gap of the first where they meet. Single lines come
  // last, so that clearing can't cut them.
  constexpr void paint() {
    roads(true, 0);
    roads(false, 1);
    single_lines();
  }

 private:
  constexpr void fill(int left, int right, int top, int bottom, bool on = true) {
    // The first term drops the columns before `left`, the second those after `right`. Columns 3 to
    // 4 give 0x1f & 0x7f8 = 0x18.
    u8 mask = u8((0xff >> left) & (0xff << (7 - right)));
    for (int line = top; line <= bottom; line++) glyph_[line] = u8(on ? glyph_[line] | mask : glyph_[line] & ~mask);
  }
  // Called twice: first to fill the whole roads, then to clear the gaps between their edges.
  constexpr void roads(bool on, int edge) {
    int left = kRoadLeft + 2 * edge, right = kRoadRight - 2 * edge, top = kRoadTop + edge, bottom = kRoadBottom - edge;
    if (box_.up == 2) fill(left, right, 0, lies() ? bottom : kRoadBottom, on);
    if (box_.down == 2) fill(left, right, lies() ? top : kRoadTop, kHeight - 1, on);
    if (box_.left == 2) fill(0, stands() ? right : kRoadRight, top, bottom, on);
    if (box_.right == 2) fill(stands() ? left : kRoadLeft, 7, top, bottom, on);
  }
  constexpr void single_lines() {
    // True for a road that runs through the whole character, from top to bottom or from left to
    // right.
    bool crossed_standing = box_.up == 2 && box_.down == 2, crossed_lying = box_.left == 2 && box_.right == 2;
    if (box_.up == 1) fill(3, 4, 0, !lies() ? kLine : crossed_lying && !box_.down ? kRoadTop : kRoadBottom);
    if (box_.down == 1) fill(3, 4, !lies() ? kLine : crossed_lying && !box_.up ? kRoadBottom : kRoadTop, kHeight - 1);
    // The same rules turned by 90 degrees. Without a standing road the line reaches column 4, and
    // the one from the right starts at column 3, so that both cover the two columns of a vertical
    // line and corners have no notch.
    if (box_.left == 1) fill(0, !stands() ? 4 : crossed_standing && !box_.right ? kRoadLeft : kRoadRight, kLine, kLine);
    if (box_.right == 1) fill(!stands() ? 3 : crossed_standing && !box_.left ? kRoadRight : kRoadLeft, 7, kLine, kLine);
  }
  constexpr bool stands() const { return box_.up == 2 || box_.down == 2; }
  constexpr bool lies() const { return box_.left == 2 || box_.right == 2; }

  Box box_;
  u8 *glyph_;
};

constexpr void add_boxes(Glyphs &glyphs) {
  // `character` advances with each table entry, which is what ties the table's order to the
  // character codes.
  for (u8 character = kFirstBox; const Box &box : kBoxes) BoxPainter{box, &glyphs[character++ * kHeight]}.paint();
}

constexpr void add_blocks(Glyphs &glyphs) {
  for (int line = 0; line < kHeight; line++) {
    // The conversion to u8 cuts the result of ~, an int, back to the eight pixels of the line.
    auto set = [&](int character, int pixels) { glyphs[character * kHeight + line] = u8(pixels); };
    set(0xb0, line % 2 ? 0x88 : 0x22);
    set(0xb1, line % 2 ? 0xaa : 0x55);
    set(0xb2, line % 2 ? 0x77 : 0xdd);
    set(0xdb, 0xff);
    set(0xdc, line < kHeight / 2 ? 0 : 0xff);
    set(0xdd, 0xf0);
    set(0xde, 0x0f);
    set(0xdf, line < kHeight / 2 ? 0xff : 0);
    set(0x08, ~glyphs[0x07 * kHeight + line]);
    set(0x0a, ~glyphs[0x09 * kHeight + line]);
  }
}

constexpr Glyphs draw_all() {
  // The braces zero the array; the passes count on blank lines where they draw nothing.
  Glyphs glyphs{};
  add_shapes(glyphs);
  add_accents(glyphs);
  add_boxes(glyphs);
  add_blocks(glyphs);
  return glyphs;
}

// As a constexpr variable this is computed by the compiler, so a pass that wrote beyond the
// array's 4096 bytes would fail to compile. Running over into a neighbouring character is not
// noticed.
constexpr Glyphs video_fontdata_8x16 = draw_all();
// One byte holds a line of 8 pixels, so a glyph takes as many bytes as it has lines.
constexpr video_fontdata kFonts[] = {{"8x16", 8, kHeight, 1, kHeight, video_fontdata_8x16.data()}};

}  // namespace

// The span refers to static data and stays valid for the whole run of the program.
std::span<const video_fontdata> fonts() { return kFonts; }

}  // namespace tarn
