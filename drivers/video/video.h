// Displays and their frame buffers.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

constexpr int BMP_ALIGN_CENTER = 0x7fff;

// Frame buffer of a display; reserved before relocation.
struct video_uc_plat {
  uint align, size;
  ulong base;
  ulong copy_base;
  uint copy_size;
};
struct video_priv {
  u16 xsize, ysize;
  u8 bpix;  // bits per pixel as a power of two
  void *fb, *copy_fb;
};

int video_reserve(ulong *addrp);
int video_clear(udevice *dev);
int bmp_display(ulong addr, int x, int y);
int fdt_simplefb_enable_and_mem_rsv(void *blob);

}  // namespace tarn
