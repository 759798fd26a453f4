// The sixteen colours of the text console, and the conversion of colours to pixel values.
#include "drivers/core/device.h"
#include "drivers/video/video.h"

namespace tarn {
namespace {

// Turns console colour numbers and red, green and blue components into the pixel values a screen
// stores. video_set_default_colors picks two numbers and keeps their pixel values beside them, so
// it depends on the screen's depth and format being set already.
struct Colour {
  u8 red, green, blue;
};
// Bits 0, 1 and 2 of the index stand for red, green and blue, and adding 8 gives the brighter
// variant: 1 is {192, 0, 0} and 9 is {255, 0, 0}.
constexpr Colour kColours[VID_COLOUR_COUNT] = {
    {0, 0, 0},     {192, 0, 0},     {0, 192, 0},     {192, 96, 0},    {0, 0, 192}, {192, 0, 192},
    {0, 192, 192}, {192, 192, 192}, {128, 128, 128}, {255, 0, 0},     {0, 255, 0}, {255, 255, 0},
    {0, 0, 255},   {255, 0, 255},   {0, 255, 255},   {255, 255, 255},
};

}  // namespace

u32 video_pixel(const video_priv *screen, u8 red, u8 green, u8 blue) {
  // Keeps the top 5, 6 and 5 bits: {192, 96, 0} becomes 0xc300.
  if (screen->bpix == VIDEO_BPP16) return (red >> 3) << 11 | (green >> 2) << 5 | blue >> 3;
  switch (screen->format) {
    case VIDEO_RGBA8888: return u32{red} << 24 | green << 16 | blue << 8 | 0xff;
    // Components grow from 8 to 10 bits by a shift of 2, so 255 becomes 1020.
    case VIDEO_X2R10G10B10: return u32{red} << 22 | green << 12 | blue << 2;
    default: return red << 16 | green << 8 | blue;
  }
}

u32 video_index_to_colour(const video_priv *screen, uint index) {
  // Other depths have just two colours; the set bits survive a cast to a narrower pixel.
  if (screen->bpix != VIDEO_BPP16 && screen->bpix != VIDEO_BPP32) return index ? 0xffffff : 0;
  Colour colour = kColours[index % VID_COLOUR_COUNT];
  return video_pixel(screen, colour.red, colour.green, colour.blue);
}

void video_set_default_colors(udevice *dev, bool invert) {
  auto *screen = uclass_priv<video_priv>(dev);
  screen->fg_col_idx = invert ? VID_WHITE : VID_BLACK;
  screen->bg_col_idx = invert ? VID_BLACK : VID_WHITE;
  screen->colour_fg = video_index_to_colour(screen, screen->fg_col_idx);
  screen->colour_bg = video_index_to_colour(screen, screen->bg_col_idx);
}

}  // namespace tarn
