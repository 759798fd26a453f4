// Escape sequences of the text console: moving the cursor, erasing, colours.
#include <algorithm>
#include <string_view>

#include "drivers/core/device.h"
#include "drivers/video/console/vidconsole.h"
#include "drivers/video/video.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Carries out escape sequences that arrive one character at a time. vidconsole_escape_char
// collects them in the console's private data, so a sequence may be spread over several calls. A
// letter completes it; control_sequence then reads the numbers before that letter and moves the
// cursor, clears, or changes the display's colours. What is drawn afterwards picks up the new
// position and colours from the two private structures.
constexpr uint kBright = 8;  // added to a colour for its bright variant

// The numbers after "[", each followed by a one-character separator. They are limited, so that they can't overflow.
class Parameters {
 public:
  explicit Parameters(std::string_view text) : text_{text} {}
  bool more() const { return !text_.empty(); }
  // Reads digits up to the first other character and drops that one too. "5;10" gives 5, then 10;
  // an empty text gives 0. Capping at 9999 after each digit keeps value * 10 + 9 below 100000.
  int next() {
    constexpr int kMost = 9999;
    int value = 0;
    while (!text_.empty() && text_[0] >= '0' && text_[0] <= '9') {
      value = std::min(value * 10 + (text_[0] - '0'), kMost);
      text_.remove_prefix(1);
    }
    if (!text_.empty()) text_.remove_prefix(1);
    return value;
  }
  // A missing number and an explicit 0 both count as 1.
  int next_or_one() { return std::max(next(), 1); }

 private:
  std::string_view text_;
};

// Takes cells counted from 0 and clamps them to the screen, so callers may pass positions outside
// it. rows and cols must be at least 1. The left margin stays as it is.
void set_cursor_position(vidconsole_priv *priv, int row, int col) {
  priv->ycur = std::clamp(row, 0, priv->rows - 1) * priv->y_charsize;
  priv->xcur_frac = std::clamp(col, 0, priv->cols - 1) * priv->x_charsize * kFractions;
}

void move_cursor(vidconsole_priv *priv, char direction, int count) {
  int row = priv->row(), col = priv->column();
  switch (direction) {
    case 'A': row -= count; break;
    case 'B': row += count; break;
    case 'C': col += count; break;
    case 'D': col -= count; break;
    case 'E': row += count, col = 0; break;
    case 'F': row -= count, col = 0; break;
  }
  set_cursor_position(priv, row, col);
}

void set_attribute(udevice *display, int attribute) {
  auto *screen = uclass_priv<video_priv>(display);
  if (attribute == 0) {
    video_set_default_colors(display, false);
  } else if (attribute == 1) {
    // The bright bit lives in the index, and the colours 30 to 37 keep it: "1;31" ends with index
    // 8 | 1 = 9.
    screen->fg_col_idx |= kBright;
    screen->colour_fg = video_index_to_colour(screen, screen->fg_col_idx);
  } else if (attribute == 7) {  // swap the pixel values, but not the indices that later sequences use
    // Reading the indices makes a repeated 7 harmless: it gives the same swapped colours again.
    screen->colour_fg = video_index_to_colour(screen, screen->bg_col_idx);
    screen->colour_bg = video_index_to_colour(screen, screen->fg_col_idx);
  } else if (attribute >= 30 && attribute <= 37) {
    screen->fg_col_idx = u8((screen->fg_col_idx & kBright) | (attribute - 30));
    screen->colour_fg = video_index_to_colour(screen, screen->fg_col_idx);
  } else if (attribute >= 40 && attribute <= 47) {
    screen->bg_col_idx = u8(attribute - 40);
    screen->colour_bg = video_index_to_colour(screen, screen->bg_col_idx);
  }
}

void clear_screen(udevice *dev, vidconsole_priv *priv) {
  video_clear(dev->parent);
  priv->ycur = 0;
  // The margin must go back too, or the next new line would return to the old one.
  priv->xcur_frac = priv->xstart_frac = 0;
}

// `text` is the part between "[" and the final letter.
void control_sequence(udevice *dev, std::string_view text, char letter) {
  auto *priv = uclass_priv<vidconsole_priv>(dev);
  Parameters parameters{text};
  switch (letter) {
    case 'A' ... 'F': move_cursor(priv, letter, parameters.next_or_one()); break;
    case 'H':
    case 'f': {
      // Row is read before column, and both count from 1, so "H" without numbers means the top
      // left cell.
      int row = parameters.next_or_one(), col = parameters.next_or_one();
      set_cursor_position(priv, row - 1, col - 1);
      break;
    }
    case 'J':
      if (parameters.next() == 2) clear_screen(dev, priv);
      break;
    case 'K':
      if (parameters.next() == 2)
        vidconsole_set_row(dev, priv->row(), int(uclass_priv<video_priv>(dev->parent)->colour_bg));
      break;
    case 'm':
      // Runs at least once, so that a bare "m" acts as attribute 0.
      do set_attribute(dev->parent, parameters.next());
      while (parameters.more());
  }
}

// Handles the character after ESC. Returns true if it starts a longer sequence.
bool begin_sequence(vidconsole_priv *priv, char ch) {
  if (ch == '7') {
    priv->row_saved = priv->row();
    priv->col_saved = priv->column();
  } else if (ch == '8') {
    set_cursor_position(priv, priv->row_saved, priv->col_saved);
  }
  return ch == '[';
}

}  // namespace

void vidconsole_escape_char(udevice *dev, char ch) {
  auto *priv = uclass_priv<vidconsole_priv>(dev);
  // Checked before storing, so a sequence without a letter can't write past the buffer.
  if (priv->escape_len == sizeof priv->escape_buf) {
    priv->escape = 0;
    return;
  }
  if (!priv->escape_len && !begin_sequence(priv, ch)) {
    priv->escape = 0;
    return;
  }
  priv->escape_buf[priv->escape_len++] = ch;
  if (!is_letter(ch)) return;
  priv->escape = 0;
  // Leaves out "[" and the letter: for "[2J" escape_len is 3, and the text is the one character
  // "2".
  control_sequence(dev, {priv->escape_buf + 1, size_t(priv->escape_len - 2)}, ch);
}

}  // namespace tarn
