// Displays. Each has a linear frame buffer in memory that a controller shows. The class reserves this memory at the top
// of RAM before relocation, draws the text console into it, and leaves the picture to the operating system.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct udevice;

enum video_log2_bpp : u8 { VIDEO_BPP1, VIDEO_BPP2, VIDEO_BPP4, VIDEO_BPP8, VIDEO_BPP16, VIDEO_BPP32 };
enum video_format : u8 {  // of 32-bit pixels
  VIDEO_UNKNOWN,
  VIDEO_RGBA8888,
  VIDEO_X8B8G8R8,
  VIDEO_X8R8G8B8,
  VIDEO_X2R10G10B10,
};

// A driver's request for a frame buffer, made when it is bound; the class fills in the addresses.
struct video_uc_plat {
  uint align;  // 0 stands for 1 MiB
  uint size;   // 0: no frame buffer is wanted
  ulong base;
  ulong copy_base;
  uint copy_size;
};

// The screen that is drawn on. The driver's probe sets the size and format, the class the rest.
struct video_priv {
  u16 xsize, ysize;
  u16 rot;  // in quarter turns
  video_log2_bpp bpix;
  video_format format;
  const char *vidconsole_drv_name;  // the text console's driver; null: depends on `rot`
  void *fb, *copy_fb;
  int fb_size, line_length;  // in bytes
  u32 colour_fg, colour_bg;  // as pixel values
  u8 fg_col_idx, bg_col_idx;
  bool flush_dcache;

  std::span<u8> pixels() const { return {static_cast<u8 *>(fb), size_t(fb_size)}; }
};

struct video_ops {
  int (*video_sync)(udevice *dev);  // after drawing; may be absent
};

enum colour_idx : u8 {
  VID_BLACK,
  VID_RED,
  VID_GREEN,
  VID_BROWN,
  VID_BLUE,
  VID_MAGENTA,
  VID_CYAN,
  VID_LIGHT_GRAY,
  VID_GRAY,  // the bright forms of the first eight begin here
  VID_LIGHT_RED,
  VID_LIGHT_GREEN,
  VID_YELLOW,
  VID_LIGHT_BLUE,
  VID_LIGHT_MAGENTA,
  VID_LIGHT_CYAN,
  VID_WHITE,
  VID_COLOUR_COUNT,
};

// A step of the start-up: reserves the frame buffers of the displays that are already bound, below `*addrp`, and lowers
// `*addrp` accordingly.
[[nodiscard]] int video_reserve(ulong *addrp);

bool video_is_active();  // has any display been probed?
int video_get_xsize(udevice *dev);
int video_get_ysize(udevice *dev);
void video_set_flush_dcache(udevice *dev, bool flush);

// A colour as a pixel of this display.
u32 video_pixel(const video_priv *screen, u8 red, u8 green, u8 blue);
u32 video_index_to_colour(const video_priv *screen, uint index);
void video_set_default_colors(udevice *dev, bool invert);

// Drawing becomes visible with the next video_sync().
int video_fill(udevice *dev, u32 colour);
int video_clear(udevice *dev);
int video_sync(udevice *dev, bool force);
void video_sync_all();

// Pictures in the BMP format. Positions are in pixels. With `align`, negative ones count from the right or bottom edge,
// and BMP_ALIGN_CENTER centres the picture.
constexpr int BMP_ALIGN_CENTER = 0x7fff;
[[nodiscard]] int video_bmp_display(udevice *dev, ulong bmp_image, int x, int y, bool align);
[[nodiscard]] int bmp_display(ulong addr, int x, int y);
[[nodiscard]] int bmp_info(ulong addr);

// Describes the frame buffer to the operating system, which can then keep showing the picture.
[[nodiscard]] int fdt_simplefb_enable_and_mem_rsv(void *blob);
[[nodiscard]] int fdt_simplefb_configure_node(void *blob, int node);

}  // namespace tarn
