// A display whose frame buffer is in the test's memory, with functions that read what it shows.
#pragma once

#include <string>
#include <vector>

#include "driver_model.h"
#include "drivers/video/video.h"

namespace tarn {

class DisplayTest : public DriverModelTest {
 protected:
  // Lights a display; anything drawn outside of its picture is reported when the test ends.
  void light(int width, int height, video_log2_bpp depth = VIDEO_BPP16, video_format format = VIDEO_UNKNOWN);
  void TearDown() override;

  void print(const std::string &text);
  std::vector<std::string> text();  // the text on the display; '?' where no character is recognised
  u32 pixel(int x, int y);
  std::vector<u8> rgb();  // the whole picture, three bytes a pixel

  udevice *display = nullptr, *console = nullptr;
  video_priv *screen = nullptr;
};

}  // namespace tarn
