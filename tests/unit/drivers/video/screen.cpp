/*
 * Puts a display into the test's own memory and reads back what was drawn on it. light() records
 * the wanted size and format before it starts the devices, because the driver's callbacks take
 * them from that record: one allocates the frame buffer between two guard areas, the other
 * describes the picture to the video code. text() and rgb() both read through pixel(), which needs
 * a lit display. The guard areas are checked before each new display and at the end of the test.
 */
#include "screen.h"

#include <cstring>

#include "drivers/video/console/font.h"
#include "drivers/video/console/vidconsole.h"

namespace tarn {
namespace {

struct {
  int width, height;
  video_log2_bpp depth;
  video_format format;
} panel;
// A line of 640 pixels with 32 bits has 2560 bytes, so each guard area can catch more than three
// such lines.
constexpr size_t kGuard = 8192;
constexpr u8 kUntouched = 0xa5;
std::vector<u8> frame_buffer;

int bind_panel(udevice *dev) {
  // The depth is the logarithm of the bits per pixel: 640 << 5 is 20480 bits, or 2560 bytes a
  // line.
  size_t size = size_t(panel.width << panel.depth) / 8 * panel.height;
  frame_buffer.assign(kGuard + size + kGuard, kUntouched);
  auto *memory = uclass_plat<video_uc_plat>(dev);
  memory->base = reinterpret_cast<ulong>(frame_buffer.data() + kGuard);
  memory->size = uint(size);
  return 0;
}

int light_panel(udevice *dev) {
  auto *screen = uclass_priv<video_priv>(dev);
  screen->xsize = u16(panel.width);
  screen->ysize = u16(panel.height);
  screen->bpix = panel.depth;
  screen->format = panel.format;
  return 0;
}

constexpr udevice_id panel_ids[] = {{"test,display"}, {}};

}  // namespace

DRIVER(test_display) = {
    .name = "test_display", .id = UCLASS_VIDEO, .of_match = panel_ids, .bind = bind_panel, .probe = light_panel};

void DisplayTest::light(int width, int height, video_log2_bpp depth, video_format format) {
  // Has to come before start(), as binding the new panel overwrites the guard areas.
  TearDown();  // checks around the previous display's picture
  panel = {width, height, depth, format};
  start("screen { compatible = \"test,display\"; };");
  ASSERT_EQ(uclass_get_device(UCLASS_VIDEO, 0, &display), 0);
  ASSERT_EQ(uclass_get_device(UCLASS_VIDEO_CONSOLE, 0, &console), 0);
  screen = uclass_priv<video_priv>(display);
}

void DisplayTest::TearDown() {
  // Walks through both guard areas at once, one from the front and one from the back. The buffer
  // is empty if no display was lit.
  for (size_t i = 0; i < kGuard && !frame_buffer.empty(); i++) {
    if (frame_buffer[i] == kUntouched && frame_buffer[frame_buffer.size() - 1 - i] == kUntouched) continue;
    ADD_FAILURE() << "drawn outside of the picture";
    break;
  }
  frame_buffer.clear();
}

void DisplayTest::print(const std::string &text) { EXPECT_EQ(vidconsole_put_string(console, text.c_str()), 0); }

u32 DisplayTest::pixel(int x, int y) {
  u32 value = 0;
  // At 16 bits only two bytes are copied, so the rest of the value must already be zero.
  int bytes = (1 << screen->bpix) / 8;
  memcpy(&value, static_cast<u8 *>(screen->fb) + y * screen->line_length + x * bytes, size_t(bytes));
  return value;
}

std::vector<std::string> DisplayTest::text() {
  const video_fontdata &font = fonts()[0];
  std::vector<std::string> lines;
  for (int top = 0; top + font.height <= screen->ysize; top += font.height) {
    std::string line;
    for (int left = 0; left + font.width <= screen->xsize; left += font.width) {
      // Each glyph row is one byte with the leftmost pixel in its highest bit. Any colour other
      // than the background counts as ink, so coloured text is recognised, too.
      auto shows = [&](int character, u32 background) {
        for (int y = 0; y < font.height; y++)
          for (int x = 0; x < font.width; x++)
            if ((pixel(left + x, top + y) != background) != bool(font.glyphs[character * font.height + y] << x & 0x80))
              return false;
        return true;
      };
      // None of these characters covers the first pixel of its cell, so this pixel has the background colour.
      char read = '?';
      for (int character = ' '; character < 127 && read == '?'; character++)
        if (shows(character, pixel(left, top))) read = char(character);
      line += read;
    }
    lines.push_back(line);
  }
  return lines;
}

std::vector<u8> DisplayTest::rgb() {
  std::vector<u8> colours;
  for (int y = 0; y < screen->ysize; y++) {
    for (int x = 0; x < screen->xsize; x++) {
      u32 value = pixel(x, y);
      if (screen->bpix == VIDEO_BPP16) value = (value >> 11) << 19 | (value >> 5 & 0x3f) << 10 | (value & 0x1f) << 3;
      // Red comes first in memory and so is the lowest byte of the value; swapping turns
      // 0xAABBGGRR into 0xRRGGBBAA, and the shift drops alpha.
      if (screen->format == VIDEO_RGBA8888) value = __builtin_bswap32(value) >> 8;
      if (screen->format == VIDEO_X2R10G10B10)
        value = (value >> 22 & 0xff) << 16 | (value >> 12 & 0xff) << 8 | (value >> 2 & 0xff);
      for (int shift : {16, 8, 0}) colours.push_back(u8(value >> shift));
    }
  }
  return colours;
}

}  // namespace tarn
