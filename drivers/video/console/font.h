// The fonts that are built in.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct video_fontdata {
  const char *name;  // "<width>x<height>"
  int width, height;
  int byte_width;        // bytes in a line of a glyph; its most significant bit is the leftmost pixel
  int char_pixel_bytes;  // bytes in a glyph
  const u8 *glyphs;      // 256 of them
};

std::span<const video_fontdata> fonts();

}  // namespace tarn
