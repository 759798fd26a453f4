// The text console on a display: characters, scrolling, and the escape sequences that menus and UEFI programs use.
#pragma once

#include <string_view>

#include "common/console/console.h"
#include "lib/types.h"

namespace tarn {

struct udevice;

constexpr int kFractions = 256;  // horizontal positions are kept in fractions of a pixel

// Collects the bytes of UTF-8 characters and returns glyphs: one for each character, or the bytes themselves if they
// don't form a valid character.
class Characters {
 public:
  bool takes(char byte) const;  // whether it starts a multi-byte character, or continues the current one
  std::string_view add(char byte);
  std::string_view give_up();

 private:
  char bytes_[4];
  size_t length_;
};

struct vidconsole_priv {
  stdio_dev sdev;
  int xcur_frac, ycur;  // the cursor; ycur in whole pixels
  int rows, cols;
  int x_charsize, y_charsize;
  int tab_width_frac;
  int xsize_frac, xstart_frac;  // the display's width; the left margin
  int last_ch;                  // 0 after a new line or a backspace
  Characters characters;
  int escape, escape_len;  // whether in an escape sequence, and how many of its characters are stored
  int row_saved, col_saved;
  char escape_buf[32];  // without a terminator

  int column() const { return xcur_frac / kFractions / x_charsize; }
  int row() const { return ycur / y_charsize; }
};

struct vidfont_info {
  const char *name;
};

struct vidconsole_ops {
  int (*putc_xy)(udevice *dev, uint x_frac, uint y, char ch);  // the glyph's width, or -EAGAIN at the end of a line
  int (*move_rows)(udevice *dev, uint rowdst, uint rowsrc, uint count);
  int (*set_row)(udevice *dev, uint row, int clr);
  int (*entry_start)(udevice *dev);  // after a new line; may be absent
  int (*backspace)(udevice *dev);    // may be absent
  int (*get_font)(udevice *dev, int seq, vidfont_info *info);
  const char *(*get_font_size)(udevice *dev, uint *sizep);
  int (*select_font)(udevice *dev, const char *name, uint size);
};

int vidconsole_putc_xy(udevice *dev, uint x_frac, uint y, char ch);
int vidconsole_move_rows(udevice *dev, uint rowdst, uint rowsrc, uint count);
int vidconsole_set_row(udevice *dev, uint row, int clr);

// Text becomes visible with the display's next video_sync().
int vidconsole_put_char(udevice *dev, char ch);
int vidconsole_put_string(udevice *dev, const char *text);

// Moves the cursor, and with it the left margin of the lines that follow, until the screen is cleared.
void vidconsole_set_cursor_pos(udevice *dev, int x, int y);
void vidconsole_position_cursor(udevice *dev, uint col, uint row);

// Handles one character of an escape sequence.
void vidconsole_escape_char(udevice *dev, char ch);

}  // namespace tarn
