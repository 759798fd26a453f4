// BMP pictures, created and decoded by an ordinary picture tool for comparison.
#include <cstring>
#include <random>

#include "arch/global_data.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "screen.h"

namespace tarn {
namespace {

// Not the first "convert" on the path: other programs have that name, too.
const std::string kConvert = "/usr/bin/convert ";
// At most 200 colours fit into the palette of an 8-bit BMP, so the palette, RLE and true-colour
// files can all hold the same picture without loss.
const std::string kRose = kConvert + "rose: -colors 200 ";

class Bmp : public DisplayTest {
 protected:
  int draw(std::vector<u8> &file, int x, int y, bool align = false) {
    return video_bmp_display(display, reinterpret_cast<ulong>(file.data()), x, y, align);
  }
};

// The picture as three bytes a pixel.
std::vector<u8> decoded(const std::vector<u8> &file) { return through_tool(kConvert + "bmp:- -depth 8 rgb:-", file); }

TEST_F(Bmp, PixelFormatsAreDrawnCorrectly) {
  const struct {
    const char *options;
    video_log2_bpp depth;
    video_format format;
  } cases[] = {
      {"-compress none -type TrueColor BMP3:-", VIDEO_BPP32, VIDEO_X8R8G8B8},
      {"-compress none -type TrueColor BMP3:-", VIDEO_BPP32, VIDEO_RGBA8888},
      {"-compress none -type TrueColor BMP3:-", VIDEO_BPP32, VIDEO_X2R10G10B10},
      {"-compress none -type TrueColor BMP3:-", VIDEO_BPP16, VIDEO_UNKNOWN},
      {"-compress none -type Palette BMP3:-", VIDEO_BPP32, VIDEO_X8R8G8B8},
      {"-compress none -type Palette BMP3:-", VIDEO_BPP16, VIDEO_UNKNOWN},
      {"-compress RLE -type Palette BMP3:-", VIDEO_BPP32, VIDEO_X8R8G8B8},
      {"-alpha set -type TrueColorAlpha BMP:-", VIDEO_BPP32, VIDEO_X8R8G8B8},
  };
  constexpr int kWidth = 70, kHeight = 46, kLeft = 9, kTop = 5;
  for (const auto &[options, depth, format] : cases) {
    SCOPED_TRACE(std::string(options) + " on " + std::to_string(1 << depth) + " bits, format " +
                 std::to_string(format));
    light(128, 64, depth, format);
    std::vector<u8> file = through_tool(kRose + options), expected = decoded(file);
    ASSERT_EQ(expected.size(), size_t(kWidth * kHeight * 3));
    ASSERT_EQ(draw(file, kLeft, kTop), 0) << take_output();
    std::vector<u8> shown = rgb();
    int worst = 0;
    // A row of the display has 128 pixels, one of the picture 70. The picture's first byte is
    // therefore compared with byte ((0 + 5) * 128 + 9) * 3 = 1947 of the display.
    for (int y = 0; y < kHeight; y++)
      for (int x = 0; x < 3 * kWidth; x++)
        worst = std::max(worst,
                         abs(shown[size_t(((y + kTop) * 128 + kLeft) * 3 + x)] - expected[size_t(y * 3 * kWidth + x)]));
    // rgb() fills the lost bits with zeros: a red of 255 comes back as 248, which is 7 less. On 32
    // bits the colours must match exactly.
    EXPECT_LE(worst, depth == VIDEO_BPP16 ? 7 : 0);  // 16-bit pixels keep only the upper 5 or 6 bits of each colour
    EXPECT_EQ(pixel(kLeft - 1, kTop), pixel(0, 0));
    EXPECT_EQ(pixel(kLeft + kWidth, kTop + kHeight - 1), pixel(0, 0));
  }
}

TEST_F(Bmp, IsPlacedAndCutToTheDisplay) {
  std::vector<u8> file = through_tool(kConvert + "-size 30x20 xc:red -type TrueColor BMP3:-");
  // The last four numbers are the red rectangle that must appear. Centred, it starts at (100 - 30)
  // / 2 = 35 and (50 - 20) / 2 = 15. With alignment, -1 puts the last row on the display's last
  // row, 50 - 20 = 30. At 90, 45 only 10 by 5 pixels are left. Drawing nothing at all still counts
  // as success.
  const struct {
    int x, y;
    bool align;
    int left, top, width, height;
  } cases[] = {
      {BMP_ALIGN_CENTER, BMP_ALIGN_CENTER, true, 35, 15, 30, 20},
      {BMP_ALIGN_CENTER, -1, true, 35, 30, 30, 20},
      {90, 45, false, 90, 45, 10, 5},
      {100, 0, false, 0, 0, 0, 0},
      {0, 1000000, false, 0, 0, 0, 0},
      {-5, 0, false, 0, 0, 0, 0},
  };
  for (const auto &[x, y, align, left, top, width, height] : cases) {
    SCOPED_TRACE(std::to_string(x) + ", " + std::to_string(y));
    light(100, 50);
    EXPECT_EQ(draw(file, x, y, align), 0);
    // Pixels outside the rectangle are checked as well; 0xf800 is full red in 5-6-5 bits.
    for (int row = 0; row < 50; row++)
      for (int column = 0; column < 100; column++)
        ASSERT_EQ(pixel(column, row) == 0xf800,
                  column >= left && column < left + width && row >= top && row < top + height)
            << column << ", " << row;
  }
}

// If the height is negative, the rows are stored from top to bottom.
TEST_F(Bmp, RowsMayBeStoredFromTopToBottom) {
  // BMP files normally start with the bottom row. The flipped picture's file therefore begins with
  // the top row of the upright one, and with its height negated it must look the same.
  std::vector<u8> upwards = through_tool(kRose + "-type TrueColor BMP3:-"),
                  downwards = through_tool(kRose + "-flip -type TrueColor BMP3:-");
  s32 height;
  memcpy(&height, &downwards[22], sizeof height);
  height = -height;
  memcpy(&downwards[22], &height, sizeof height);
  // At 30 only 34 of the 46 rows fit, so the two row orders have to leave out opposite ends of the
  // pixel data.
  for (int y : {5, 30, BMP_ALIGN_CENTER}) {
    light(128, 64);
    EXPECT_EQ(draw(upwards, 9, y, true), 0);
    std::vector<u8> expected = rgb();
    light(128, 64);
    EXPECT_EQ(draw(downwards, 9, y, true), 0);
    EXPECT_EQ(rgb(), expected) << y;
  }
}

TEST_F(Bmp, UnsupportedFilesAreRejected) {
  light(100, 50, VIDEO_BPP32);
  std::vector<u8> file = through_tool(kConvert + "-size 4x4 xc:red -type TrueColor BMP3:-");
  file[28] = 16;
  EXPECT_EQ(draw(file, 0, 0), -1);
  EXPECT_EQ(take_output(), "Error: 32 bit/pixel mode, but BMP has 16 bit/pixel\n");
  file[0] = 'X';
  // The depth is still the wrong one from above, but the result is another: the signature is
  // checked before the depth.
  EXPECT_EQ(draw(file, 0, 0), -EINVAL);
  EXPECT_EQ(bmp_display(reinterpret_cast<ulong>(file.data()), 0, 0), 1);
  EXPECT_EQ(bmp_info(0), 1);
}

// The sanitizers detect reads outside the file's memory, the fixture detects drawing outside the display.
TEST_F(Bmp, SurvivesDamagedFiles) {
  std::mt19937 random{20};
  for (const char *options :
       {"-compress none -type Palette BMP3:-", "-compress RLE -type Palette BMP3:-", "-type TrueColor BMP3:-"}) {
    std::vector<u8> good = through_tool(kRose + options);
    good.resize(2 * good.size());  // the loader ignores the file's size, and may read past its end
    light(100, 50);
    for (int round = 0; round < 1500; round++) {
      std::vector<u8> file = good;
      // One to four bytes change. Two out of three land in bytes 2 to 53, the headers behind the
      // signature, where damage alters sizes and offsets; the others land anywhere in the file.
      for (int changes = int(random() % 4) + 1; changes; changes--)
        file[random() % 3 ? 2 + random() % 52 : random() % file.size()] = u8(random());
      // RAM ends where this copy ends. Each round makes a new copy, possibly at another address,
      // so the limit is set again.
      gd->ram_size = reinterpret_cast<ulong>(file.data()) + file.size();
      // The result is ignored, since a damaged file may be drawn or rejected.
      draw(file, int(random() % 200) - 50, int(random() % 100) - 25, random() % 2);
    }
    take_output();
  }
  gd->ram_size = 0;
}

}  // namespace
}  // namespace tarn
