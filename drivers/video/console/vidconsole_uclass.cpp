// The class of text consoles on displays: places the characters, and registers the consoles as output devices.
#include <algorithm>

#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/video/console/vidconsole.h"
#include "drivers/video/video.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns a stream of bytes into glyphs on a display and registers each console as an output device.
// vidconsole_put_char is the centre: it sends a byte to the escape sequence in progress, to the
// UTF-8 collector, to a control character's handler, or to draw(). The cursor and the unfinished
// sequences are in vidconsole_priv, while the driver's operations change the pixels. The
// registered callbacks also sync the display, which direct callers have to do themselves.
constexpr char kBell = 7, kEscape = 27;

vidconsole_priv *state_of(udevice *dev) { return uclass_priv<vidconsole_priv>(dev); }
// The console's parent device is the display it draws on.
video_priv *screen_of(udevice *dev) { return uclass_priv<video_priv>(dev->parent); }

int newline(udevice *dev) {
  vidconsole_priv *priv = state_of(dev);
  priv->xcur_frac = priv->xstart_frac;
  priv->ycur += priv->y_charsize;
  // True once the cursor is below the last row. With 25 rows of 16 pixels, ycur 400 gives 416 / 16
  // = 26: rows 1 to 24 move up, row 24 is cleared, and ycur returns to 384.
  if ((priv->ycur + priv->y_charsize) / priv->y_charsize > priv->rows) {
    vidconsole_move_rows(dev, 0, 1, priv->rows - 1);
    vidconsole_set_row(dev, priv->rows - 1, int(screen_of(dev)->colour_bg));
    priv->ycur -= priv->y_charsize;
  }
  priv->last_ch = 0;
  return video_sync(dev->parent, false);
}

int backspace(udevice *dev) {
  vidconsole_priv *priv = state_of(dev);
  const auto *ops = driver_ops<vidconsole_ops>(dev);
  priv->last_ch = 0;
  if (ops->backspace) {
    int result = ops->backspace(dev);
    // With -ENOSYS the driver declines, and the generic way below is used.
    if (result != -ENOSYS) return result;
  }
  // At the margin, the cursor goes to the last column of the row above, or of the same row if that
  // is the top one. Nothing is erased.
  if (priv->xcur_frac <= 0 || priv->xcur_frac == priv->xstart_frac) {
    priv->xcur_frac = (priv->cols - 1) * priv->x_charsize * kFractions;
    priv->ycur = std::max(priv->ycur - priv->y_charsize, 0);
  } else {
    priv->xcur_frac -= priv->x_charsize * kFractions;
  }
  return video_sync(dev->parent, false);
}

int tab(udevice *dev) {
  vidconsole_priv *priv = state_of(dev);
  // Goes to the next stop even from a stop. With stops 8 columns apart, column 3 leads to 8, and 8
  // to 16.
  priv->xcur_frac = (priv->xcur_frac / priv->tab_width_frac + 1) * priv->tab_width_frac;
  return priv->xcur_frac >= priv->xsize_frac ? newline(dev) : 0;
}

int draw(udevice *dev, char ch) {
  vidconsole_priv *priv = state_of(dev);
  int advance = vidconsole_putc_xy(dev, priv->xcur_frac, priv->ycur, ch);
  // The glyph doesn't fit on this line. It is tried once more on the next; a second failure goes
  // to the caller.
  if (advance == -EAGAIN) {
    newline(dev);
    advance = vidconsole_putc_xy(dev, priv->xcur_frac, priv->ycur, ch);
  }
  if (advance < 0) return advance;
  priv->xcur_frac += advance;
  priv->last_ch = ch;
  // Wraps as soon as the line is full, without waiting for the next character.
  return priv->xcur_frac >= priv->xsize_frac ? newline(dev) : 0;
}

int draw_all(udevice *dev, std::string_view glyphs) {
  for (char glyph : glyphs)
    if (int error = draw(dev, glyph)) return error;
  return 0;
}

// Shared by both callbacks; Text is a char or a string. `priv` is the console device that
// vidconsole_post_probe stores.
template <class Text>
void put_and_show(const stdio_dev *sdev, int (*put)(udevice *, Text), Text text) {
  auto *dev = static_cast<udevice *>(sdev->priv);
  if (!device_active(dev->parent)) return;  // the operating system uses the screen now
  put(dev, text);
  video_sync(dev->parent, false);
}
void putc_and_show(stdio_dev *sdev, char ch) { put_and_show(sdev, vidconsole_put_char, ch); }
void puts_and_show(stdio_dev *sdev, const char *text) { put_and_show(sdev, vidconsole_put_string, text); }

int vidconsole_pre_probe(udevice *dev) {
  // Set before the driver's own probe, which can then rely on the width.
  state_of(dev)->xsize_frac = screen_of(dev)->xsize * kFractions;
  return 0;
}

int vidconsole_post_probe(udevice *dev) {
  vidconsole_priv *priv = state_of(dev);
  // Runs after the driver's probe, when x_charsize is known. A tab width that the driver has
  // chosen is kept.
  if (!priv->tab_width_frac) priv->tab_width_frac = priv->x_charsize * 8 * kFractions;
  stdio_dev *sdev = &priv->sdev;
  // The first console, number 0, has no number in its name.
  if (dev_seq(dev)) snprintf(sdev->name, sizeof sdev->name, "vidconsole%d", dev_seq(dev));
  else snprintf(sdev->name, sizeof sdev->name, "vidconsole");
  sdev->flags = STDIO_DEV_OUTPUT;
  sdev->putc = putc_and_show;
  sdev->puts = puts_and_show;
  sdev->priv = dev;
  return stdio_register(sdev);
}

}  // namespace

// This and the next two wrappers return -ENOSYS if the driver lacks the operation.
int vidconsole_putc_xy(udevice *dev, uint x_frac, uint y, char ch) {
  const auto *ops = driver_ops<vidconsole_ops>(dev);
  return ops->putc_xy ? ops->putc_xy(dev, x_frac, y, ch) : -ENOSYS;
}

int vidconsole_move_rows(udevice *dev, uint rowdst, uint rowsrc, uint count) {
  const auto *ops = driver_ops<vidconsole_ops>(dev);
  return ops->move_rows ? ops->move_rows(dev, rowdst, rowsrc, count) : -ENOSYS;
}

int vidconsole_set_row(udevice *dev, uint row, int clr) {
  const auto *ops = driver_ops<vidconsole_ops>(dev);
  return ops->set_row ? ops->set_row(dev, row, clr) : -ENOSYS;
}

int vidconsole_put_char(udevice *dev, char ch) {
  vidconsole_priv *priv = state_of(dev);
  if (priv->escape) {
    vidconsole_escape_char(dev, ch);
    return 0;
  }
  // This byte can't continue the pending character, so the bytes collected so far are drawn first,
  // which keeps the order. The byte is then tested again, as it may start a character of its own.
  if (!priv->characters.takes(ch))
    if (int error = draw_all(dev, priv->characters.give_up())) return error;
  if (priv->characters.takes(ch)) return draw_all(dev, priv->characters.add(ch));
  const auto *ops = driver_ops<vidconsole_ops>(dev);
  switch (ch) {
    case kBell: return 0;
    case '\b': return backspace(dev);
    case '\t': return tab(dev);
    case '\n': newline(dev); return ops->entry_start ? ops->entry_start(dev) : 0;
    case '\r': priv->xcur_frac = priv->xstart_frac; return 0;
    case kEscape:
      priv->escape = 1;
      priv->escape_len = 0;
      return 0;
    default: return draw(dev, ch);
  }
}

int vidconsole_put_string(udevice *dev, const char *text) {
  for (; *text; text++) {
    // The first error ends the output; the rest of the text is dropped.
    if (int error = vidconsole_put_char(dev, *text)) return error;
  }
  return 0;
}

// Takes pixels and doesn't limit them, unlike vidconsole_position_cursor, which takes cells and
// clamps them to the last column and row.
void vidconsole_set_cursor_pos(udevice *dev, int x, int y) {
  vidconsole_priv *priv = state_of(dev);
  priv->xcur_frac = priv->xstart_frac = x * kFractions;
  priv->ycur = y;
}

void vidconsole_position_cursor(udevice *dev, uint col, uint row) {
  const vidconsole_priv *priv = state_of(dev);
  vidconsole_set_cursor_pos(dev, int(std::min(col, uint(priv->cols - 1))) * priv->x_charsize,
                            int(std::min(row, uint(priv->rows - 1))) * priv->y_charsize);
}

UCLASS_DRIVER(vidconsole) = {
    .name = "vidconsole0",
    .id = UCLASS_VIDEO_CONSOLE,
    .pre_probe = vidconsole_pre_probe,
    .post_probe = vidconsole_post_probe,
    .per_device_auto = sizeof(vidconsole_priv),
};

}  // namespace tarn
