// Displays and the text on them: the addresses of frame buffers, and whether the console shows what a terminal would.
#include <random>
#include <sstream>

#include "arch/global_data.h"
#include "drivers/video/console/font.h"
#include "drivers/video/console/vidconsole.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "screen.h"

namespace tarn {
namespace {

class VideoConsole : public DisplayTest {
 protected:
  const vidconsole_priv &state() { return *uclass_priv<vidconsole_priv>(console); }
  std::string line(int number) {
    std::string line = text().at(size_t(number));
    // In a blank line nothing is found, and npos + 1 is 0, which gives an empty string.
    return line.substr(0, line.find_last_not_of(' ') + 1);
  }
};

std::vector<std::string> on_a_terminal(const std::string &output, int columns, int lines) {
  std::vector<u8> shown =
      through_tool(source_folder + "/tests/terminal_screen.py " + std::to_string(columns) + " " + std::to_string(lines),
                   {output.begin(), output.end()});
  std::istringstream screen{std::string(shown.begin(), shown.end())};
  std::vector<std::string> result;
  for (std::string line; std::getline(screen, line);) result.push_back(line);
  return result;
}

// Terminals differ in what happens at the very end of a line, so nothing is printed there.
std::string random_output(std::mt19937 &random, int columns, int lines) {
  auto below = [&](int limit) { return int(random() % unsigned(limit)); };
  auto number = [&](int limit) { return std::to_string(below(limit)); };
  std::string output;
  for (int step = 0; step < 400; step++) {
    // The row may be 0 or past the last one, to try the limits. The column is at most 40 of 80,
    // and at most 38 characters follow, so the text ends by column 77.
    std::string place = "\33[" + number(lines + 3) + ";" + std::to_string(1 + below(columns / 2)) + "H";
    switch (below(12)) {
      case 0: output += "\r\n"; break;
      case 1: output += "\33[" + number(6) + "ABCDEF"[below(6)]; break;
      case 2: output += "\33[2J" + place; break;
      case 3: output += "\33[2K"; break;
      // Saves the cursor, prints elsewhere and restores it. The octal escape needs all three
      // digits here, because "\337" would be a single character.
      case 4: output += "\0337" + place + "x\0338"; break;
      // Bold selects the light foreground colour, so the text stays visible on a background of the
      // same number.
      case 5: output += "\33[1;3" + number(8) + ";4" + number(8) + "m"; break;
      case 6: output += "\33[0m\a"; break;
      default: output += place;
    }
    output += place;
    for (int i = below(columns / 2 - 1); i > 0; i--) output += char('!' + below(94));
    if (below(4) == 0) output += "\r\n";
  }
  return output;
}

TEST_F(VideoConsole, ShowsWhatATerminalShows) {
  for (unsigned seed = 1; seed <= 6; seed++) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random{seed};
    // With cells of 8 by 16 pixels this gives the 80 columns and 25 lines that the terminal is
    // told to have.
    light(640, 400, seed % 2 ? VIDEO_BPP16 : VIDEO_BPP32);
    std::string output = random_output(random, 80, 25);
    print(output);
    print("\33[0m");
    EXPECT_EQ(text(), on_a_terminal(output, 80, 25));
  }
}

TEST_F(VideoConsole, WrapsScrollsAndStepsBack) {
  light(800, 488);  // half a line is left at the bottom
  EXPECT_EQ(state().cols, 100);
  EXPECT_EQ(state().rows, 30);
  print(std::string(100, 'a') + "b\r\n");
  EXPECT_EQ(line(0), std::string(100, 'a'));
  EXPECT_EQ(line(1), "b");
  for (int i = 0; i < 28; i++) print(std::to_string(i) + "\n");
  EXPECT_EQ(line(0), "b");
  EXPECT_EQ(line(28), "27");
  EXPECT_EQ(line(29), "");
  // Tab stops are eight columns apart. From column 97 the next stop is beyond the edge, so "y"
  // goes to the start of the following line. A backspace at the start of a line steps to the end
  // of the one above, where "z" appears.
  print("\33[1;1Habc\tx\33[2;97H\ty\33[3;1H\bz");
  EXPECT_EQ(line(0), "abc     x");
  EXPECT_EQ(line(2).front(), 'y');
  EXPECT_EQ(line(1).back(), 'z');
}

TEST_F(VideoConsole, ColoursFollowTheirIndexes) {
  light(160, 32);
  auto colours = [&] { return std::pair{screen->colour_fg, screen->colour_bg}; };
  auto expect = [&](const char *sequence, colour_idx foreground, colour_idx background) {
    print(sequence);
    EXPECT_EQ(colours(),
              (std::pair{video_index_to_colour(screen, foreground), video_index_to_colour(screen, background)}))
        << sequence + 1;
  };
  // The order of these calls matters, as each starts with the colours the last one left: 32
  // changes only the foreground and keeps the black background that 7 brought by swapping.
  expect("\33[1;31m", VID_LIGHT_RED, VID_WHITE);
  expect("\33[m", VID_BLACK, VID_WHITE);
  expect("\33[7m", VID_WHITE, VID_BLACK);
  expect("\33[32m", VID_GREEN, VID_BLACK);
  expect("\33[0;44m", VID_BLACK, VID_BLUE);
  EXPECT_EQ(video_index_to_colour(screen, VID_BROWN), 0xc300u);
}

TEST_F(VideoConsole, TheCursorStaysOnTheScreen) {
  light(800, 480);
  vidconsole_position_cursor(console, 0, 100);
  print("low\r\nagain");
  EXPECT_EQ(line(28), "low");
  EXPECT_EQ(line(29), "again");
  vidconsole_position_cursor(console, 1000, 1);
  // The counts are the largest int and one too big for 32 bits; neither may carry the cursor off
  // the screen.
  print("c\33[2147483647B\33[99999999999999C\33[2;3Hd");
  // This also sets a left margin: the new line after "here" starts at column 7 again. Once the
  // screen is cleared, lines start at the edge.
  vidconsole_position_cursor(console, 7, 3);
  print("here\r\nnext\33[1;100H|\33[1;1Hhome");
  EXPECT_EQ(line(3), "       here");
  EXPECT_EQ(line(4), "       next");
  EXPECT_EQ(line(0), "home" + std::string(95, ' ') + "|") << "escape sequences count from the display's edge";
  print("\33[2J\33[1;1Hhome\r\nnext");
  EXPECT_EQ(line(0), "home");
  EXPECT_EQ(line(1), "next");
  // A sequence that never ends is abandoned after 32 characters. The character after them is dropped, too.
  print("\r\n\33[" + std::string(31, '1') + "!seen");
  EXPECT_EQ(line(2).substr(0, 4), "seen");
}

// `glyphs` is what the cells must show: the characters' positions in the font.
TEST_F(VideoConsole, ReadsUtf8) {
  // Valid characters that the font lacks appear as one '?' each. The "e" is a literal of its own
  // because a hexadecimal escape would take it as another digit.
  const struct {
    std::string text, glyphs;
  } cases[] = {
      {"Gr\u00fc\u00dfe",
       "Gr\x81\xe1"
       "e"},
      {"\u250c\u2500\u2510\u2191\u25bc", "\xda\xc4\xbf\x18\x1f"},
      {"\u4e2d\U0001f600!", "?\?!"},
      {"\x81 \xe1\x80!", "\x81 \xe1\x80!"},  // invalid UTF-8, shown byte by byte
      {"\xc3\u00fc\xf4\x90\x80\x80.", "\xc3\x81\xf4\x90\x80\x80."},
  };
  for (const auto &[text, glyphs] : cases) {
    light(160, 32);
    // Single bytes make the console keep an unfinished character from one call to the next.
    for (char byte : text) print({byte});
    const video_fontdata &font = fonts()[0];
    // text() knows only the characters from space to '~', so the pixels are compared with the font
    // directly. Without the cast to u8, positions from 0x80 could become negative indexes.
    for (size_t cell = 0; cell < glyphs.size(); cell++)
      for (int y = 0; y < font.height; y++)
        for (int x = 0; x < font.width; x++)
          ASSERT_EQ(pixel(int(cell) * font.width + x, y) == screen->colour_fg,
                    bool(font.glyphs[u8(glyphs[cell]) * font.height + y] << x & 0x80))
              << testing::PrintToString(text) << ", cell " << cell;
    EXPECT_EQ(state().column(), int(glyphs.size()));
  }
}

TEST_F(VideoConsole, BuffersAreReservedBelowEachOther) {
  light(16, 16);
  auto *first = uclass_plat<video_uc_plat>(display);
  *first = {.align = 0x200000, .size = 0x465000};
  ulong top = 0xc0000000;
  EXPECT_EQ(video_reserve(&top), 0);
  // 0xc0000000 - 0x465000 is 0xbfb9b000, and rounding down to a multiple of 0x200000 gives
  // 0xbfa00000. The new top is this base, so the next buffer lies below it.
  EXPECT_EQ(first->base, 0xc0000000 - 0x600000u);
  EXPECT_EQ(top, first->base);
  EXPECT_EQ(gd->video_bottom, first->base);
  EXPECT_EQ(gd->video_top, 0xc0000000u);
  *first = {.size = 1};
  // With no alignment given, the base is still a multiple of 1 MiB.
  EXPECT_EQ(video_reserve(&top), 0);
  EXPECT_EQ(first->base % 0x100000, 0u);
}

}  // namespace
}  // namespace tarn
