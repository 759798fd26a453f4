// The SoC's display controller: the driver's state, and the functions that program the registers for the picture.
#pragma once

#include "devicetree/ofnode.h"
#include "drivers/video/video.h"
#include "lib/mmio.h"

namespace tarn {

enum vexa_ltdc_pix_fmt : u8 {
  PF_ARGB8888,
  PF_ABGR8888,
  PF_BGRA8888,
  PF_RGBA8888,
  PF_RGB888,
  PF_BGR565,
  PF_RGB565,
  PF_ARGB1555,
  PF_ARGB4444,
  PF_AL44,
  PF_AL88,
  PF_L8,
  PF_NONE,
};

// What differs between the versions of the hardware.
struct LtdcLayout {
  const u16 *layer_regs;             // offsets, by LtdcLayerReg
  const vexa_ltdc_pix_fmt *pix_fmt;  // 8 formats, in the order of their numbers in the hardware
  u32 low_field;                     // mask of the timing registers' low field; the high one never differs
};
// Returns null for an unknown version.
const LtdcLayout *ltdc_layout(u32 version);

struct vexa_ltdc_priv {
  Mmio regs;
  video_log2_bpp l2bpp;
  u32 bg_col_argb;
  const LtdcLayout *layout;
  u32 crop_x, crop_y, crop_w, crop_h;  // the part of the frame buffer that is shown
  u32 alpha;
  u32 hw_version;
  udevice *bridge, *panel;
  ofnode_phandle_args args_cmn, args_l1l2;  // the firewall's IDs for the two groups of registers
};

struct Ltdc {
  static constexpr Reg32 identification{0x00}, sync{0x08}, back_porch{0x0c}, active{0x10}, total{0x14}, control{0x18},
      bus{0x20}, reload{0x24}, background{0x2c}, line_interrupt{0x40}, rotation0{0x80}, rotation1{0x84},
      rotation_line{0x88};
  static constexpr Bit on{control, 0}, turned{control, 2}, reload_now{reload, 0};
  static constexpr Bit hsync_high{control, 31}, vsync_high{control, 30}, enable_low{control, 29},
      clock_falling{control, 28};
  static constexpr Field bus_width{bus, 6, 4};
};

// Programs the panel's timings and shows the frame buffer at `address`. `rotation` is in degrees.
void ltdc_set_mode(udevice *dev, const vexa_ltdc_priv *ltdc, const display_timing &timing, u32 rotation);
void ltdc_set_layer1(const vexa_ltdc_priv *ltdc, ulong address, u32 rotation);

}  // namespace tarn
