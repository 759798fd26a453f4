// The text console for displays that are not rotated: draws the glyphs of a bitmap font directly into the frame buffer.
#include <cstring>

#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/console/font.h"
#include "drivers/video/console/vidconsole.h"
#include "drivers/video/video.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Implements a text console that writes characters straight into the frame buffer of its parent
// video device. Probing selects the first font, which fixes the cell size and the number of rows
// and columns. Later operations build a short-lived Canvas from the screen and the current font,
// then choose a pixel type that matches the screen's depth. Positions along a line are in
// fractions of a pixel, while rows count whole characters.
struct console_simple_priv {
  const video_fontdata *fontdata;
};

struct Canvas {
  // Reads the font from the device's private data, so console_set_font must have run before.
  explicit Canvas(udevice *dev)
      : screen{uclass_priv<video_priv>(dev->parent)}, font{priv<console_simple_priv>(dev)->fontdata} {}
  const video_priv *screen;
  const video_fontdata *font;

  bool usable() const {
    return screen->bpix == VIDEO_BPP8 || screen->bpix == VIDEO_BPP16 || screen->bpix == VIDEO_BPP32;
  }
  u8 *line(uint y) const { return static_cast<u8 *>(screen->fb) + size_t(y) * screen->line_length; }
  // Counts whole lines of the frame buffer, including bytes beyond the visible width.
  size_t row_size() const { return size_t(screen->line_length) * font->height; }
};

template <class Pixel>
void draw_glyph(const Canvas &canvas, uint x, uint y, const u8 *glyph) {
  const video_fontdata *font = canvas.font;
  Pixel foreground = Pixel(canvas.screen->colour_fg), background = Pixel(canvas.screen->colour_bg);
  for (int row = 0; row < font->height; row++, glyph += font->byte_width) {
    auto *pixel = reinterpret_cast<Pixel *>(canvas.line(y + row)) + x;
    // The leftmost pixel is the highest bit of a byte: bit 10 shifts the second byte left by 2 and
    // tests 0x80, which is its 0x20.
    for (int bit = 0; bit < font->width; bit++) *pixel++ = glyph[bit / 8] << bit % 8 & 0x80 ? foreground : background;
  }
}

template <class Pixel>
void fill_row(const Canvas &canvas, uint row, u32 colour) {
  for (int line = 0; line < canvas.font->height; line++) {
    auto *pixel = reinterpret_cast<Pixel *>(canvas.line(row * canvas.font->height + line));
    for (int x = 0; x < canvas.screen->xsize; x++) pixel[x] = Pixel(colour);
  }
}

int console_putc_xy(udevice *dev, uint x_frac, uint y, char ch) {
  Canvas canvas{dev};
  int advance = canvas.font->width * kFractions;
  if (!canvas.usable()) return -ENOSYS;
  // -EAGAIN tells the caller that the character doesn't fit on the rest of this line; nothing has
  // been drawn. A character too low on the screen gets -EINVAL instead.
  if (int(x_frac) + advance > uclass_priv<vidconsole_priv>(dev)->xsize_frac) return -EAGAIN;
  if (y + canvas.font->height > canvas.screen->ysize) return -EINVAL;
  // The cast to u8 keeps characters from 0x80 up from becoming negative offsets.
  const u8 *glyph = canvas.font->glyphs + u8(ch) * canvas.font->char_pixel_bytes;
  switch (canvas.screen->bpix) {
    case VIDEO_BPP8: draw_glyph<u8>(canvas, x_frac / kFractions, y, glyph); break;
    case VIDEO_BPP16: draw_glyph<u16>(canvas, x_frac / kFractions, y, glyph); break;
    default: draw_glyph<u32>(canvas, x_frac / kFractions, y, glyph);
  }
  // The width is returned in fractions, the unit of x_frac, so a caller can add it to the
  // position.
  return advance;
}

// The row isn't checked against the screen, so it must be below the console's rows. clr is a pixel
// value, not a colour number.
int console_set_row(udevice *dev, uint row, int clr) {
  Canvas canvas{dev};
  switch (canvas.screen->bpix) {
    case VIDEO_BPP8: fill_row<u8>(canvas, row, clr); return 0;
    case VIDEO_BPP16: fill_row<u16>(canvas, row, clr); return 0;
    case VIDEO_BPP32: fill_row<u32>(canvas, row, clr); return 0;
    default: return -ENOSYS;
  }
}

int console_move_rows(udevice *dev, uint rowdst, uint rowsrc, uint count) {
  Canvas canvas{dev};
  if (!canvas.usable()) return -ENOSYS;
  // Scrolling by less than count rows makes source and destination overlap, which memmove allows
  // and memcpy doesn't.
  memmove(canvas.line(rowdst * canvas.font->height), canvas.line(rowsrc * canvas.font->height),
          canvas.row_size() * count);
  return 0;
}

// Everything that depends on the font is recomputed here, so a change of font must go through this
// function.
int console_set_font(udevice *dev, const video_fontdata *font) {
  const auto *screen = uclass_priv<video_priv>(dev->parent);
  auto *console = uclass_priv<vidconsole_priv>(dev);
  priv<console_simple_priv>(dev)->fontdata = font;
  console->x_charsize = font->width;
  console->y_charsize = font->height;
  // An odd rot is a quarter turn, which swaps width and height as the text sees them.
  bool on_its_side = screen->rot % 2;
  int width = on_its_side ? screen->ysize : screen->xsize, height = on_its_side ? screen->xsize : screen->ysize;
  console->xsize_frac = width * kFractions;
  // Partial cells are dropped: 800 pixels and a font 12 wide give 66 columns.
  console->cols = width / font->width;
  console->rows = height / font->height;
  return console->cols && console->rows ? 0 : -EINVAL;  // the display is smaller than one character
}

int console_simple_get_font(udevice *dev, int seq, vidfont_info *info) {
  // The error past the last font lets a caller list fonts by counting up from 0.
  if (seq < 0 || seq >= int(fonts().size())) return -ENOENT;
  info->name = fonts()[seq].name;
  return 0;
}

const char *console_simple_get_font_size(udevice *dev, uint *sizep) {
  const video_fontdata *font = priv<console_simple_priv>(dev)->fontdata;
  *sizep = font->width;
  return font->name;
}

int console_simple_select_font(udevice *dev, const char *name, uint size) {
  // Without a name, the choice returns to the font that probing sets.
  if (!name) return console_set_font(dev, &fonts()[0]);
  for (const video_fontdata &font : fonts())
    if (!strcmp(font.name, name)) return console_set_font(dev, &font);
  printf("no such font: %s, make sure it's name has <width>x<height> format\n", name);
  return -ENOENT;
}

int console_probe(udevice *dev) { return console_set_font(dev, &fonts()[0]); }

constexpr vidconsole_ops console_ops = {
    .putc_xy = console_putc_xy,
    .move_rows = console_move_rows,
    .set_row = console_set_row,
    .get_font = console_simple_get_font,
    .get_font_size = console_simple_get_font_size,
    .select_font = console_simple_select_font,
};

}  // namespace

DRIVER(vidconsole_normal) = {
    .name = "vidconsole0",
    .id = UCLASS_VIDEO_CONSOLE,
    .probe = console_probe,
    .priv_auto = sizeof(console_simple_priv),
    .ops = &console_ops,
};

}  // namespace tarn
