// The display controller's registers: the panel's timings, and the one layer that shows the frame buffer.
#include <algorithm>

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/video/vexa/vexa_ltdc.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns a display_timing and the driver's state into register values. The state must already hold
// the LtdcLayout found by ltdc_layout, since write_pair, read_pair and Layer take their masks and
// offsets from it. ltdc_set_mode then writes the timings, and ltdc_set_layer1, which reads the
// back porch back from the hardware, places the layer and switches it on. For a quarter turn, the
// first function swaps columns and lines, and the second swaps them back for the window.
enum LtdcLayerReg {
  kLayerControl = 3,
  kWindowHorizontal = 4,
  kWindowVertical = 5,
  kPixelFormat = 7,
  kConstantAlpha = 8,
  kDefaultColour = 9,
  kBlending = 10,
  kBufferAddress = 13,
  kBufferLineLength = 14,
  kBufferLineCount = 15,
  kLayerRegs = 31,
};

// The index is the LtdcLayerReg value, so kLayerControl (3) is at 0x84 here and at 0x88 in
// layer_regs_a1. A 0 marks an entry without an offset; a Layer access through it would hit the
// identification register at 0x00. The registers named in LtdcLayerReg have an offset in each
// table.
constexpr u16 layer_regs_a0[kLayerRegs] = {0x80, 0, 0,    0x84, 0x88, 0x8c, 0x90, 0x94, 0x98, 0x9c, 0xa0,
                                           0,    0, 0xac, 0xb0, 0xb4, 0,    0,    0,    0,    0xc4};
constexpr u16 layer_regs_a1[kLayerRegs] = {0x80, 0x84, 0,    0x88, 0x8c, 0x90, 0x94, 0x98, 0x9c, 0xa0, 0xa4,
                                           0xa8, 0,    0xac, 0xb0, 0xb4, 0xb8, 0xbc, 0xc0, 0xc4, 0xc8};
struct ConsecutiveRegs {
  u16 offsets[kLayerRegs];
};
constexpr ConsecutiveRegs layer_regs_a2 = [] {
  ConsecutiveRegs regs{};
  for (int i = 0; i < kLayerRegs; i++) regs.offsets[i] = u16(0x100 + 4 * i);
  return regs;
}();

constexpr int kFormats = 8;
// The position in the array is the number written to kPixelFormat: PF_RGB565 is 2 here and in
// pix_fmt_a1, but 4 in pix_fmt_a2, which has no PF_L8.
constexpr vexa_ltdc_pix_fmt pix_fmt_a0[kFormats] = {PF_ARGB8888, PF_RGB888, PF_RGB565, PF_ARGB1555,
                                                    PF_ARGB4444, PF_L8,     PF_AL44,   PF_AL88};
constexpr vexa_ltdc_pix_fmt pix_fmt_a1[kFormats] = {PF_ARGB8888, PF_RGB888, PF_RGB565,   PF_RGBA8888,
                                                    PF_AL44,     PF_L8,     PF_ARGB1555, PF_ARGB4444};
constexpr vexa_ltdc_pix_fmt pix_fmt_a2[kFormats] = {PF_ARGB8888, PF_ABGR8888, PF_RGBA8888, PF_BGRA8888,
                                                    PF_RGB565,   PF_BGR565,   PF_RGB888,   PF_NONE};

constexpr struct {
  u32 version;
  LtdcLayout layout;
} kVersions[] = {
    {0x10200, {layer_regs_a0, pix_fmt_a0, 0x7ff}},         {0x10300, {layer_regs_a0, pix_fmt_a0, 0xfff}},
    {0x20101, {layer_regs_a1, pix_fmt_a1, 0xfff}},         {0x40100, {layer_regs_a2.offsets, pix_fmt_a2, 0xfff}},
    {0x40101, {layer_regs_a2.offsets, pix_fmt_a2, 0xfff}},
};

bool on_its_side(u32 rotation) { return rotation == 90 || rotation == 270; }

// --- Timings ---

struct Pair {
  u32 high, low;
};
constexpr u32 kHighField = 0x0fff0000;

void write_pair(const vexa_ltdc_priv *ltdc, const Reg32 &reg, Pair pair) {
  u32 mask = kHighField | ltdc->layout->low_field;
  ltdc->regs.write(reg, (ltdc->regs.read(reg) & ~mask) | ((pair.high << 16 | pair.low) & mask));
}
Pair read_pair(const vexa_ltdc_priv *ltdc, const Reg32 &reg) {
  u32 value = ltdc->regs.read(reg);
  return {(value & kHighField) >> 16, value & ltdc->layout->low_field};
}

// To rotate the picture by a quarter turn, the controller needs two buffers in memory.
int set_up_rotation_buffers(udevice *dev, const vexa_ltdc_priv *ltdc, u32 width, u32 height) {
  constexpr u32 kWidest = 1366, kBytesPerPixel = 6;
  const char *function = "vexa_ltdc_set_mode", *name = dev->name;
  ofnode_phandle_args memory;
  if (int error = dev_read_phandle_with_args(dev, "rotation-memory", nullptr, 0, 0, &memory)) {
    dev_err(dev, "%s(%s): Could not %s\n", function, name,
            error == -ENOENT ? "find rotation-memory property" : "get rotation memory handle");
    return error;
  }
  u32 reg[4];
  if (int error = ofnode_read_u32_array(memory.node, "reg", reg, std::size(reg))) {
    dev_err(dev, "%s(%s): Could not get rotation memory reg property\n", function, name);
    return error;
  }
  u32 address = reg[1], size = reg[3];
  // Six bytes per pixel for both buffers together, three for each. A panel of 1280 x 800 needs
  // 6,144,000 bytes. The product is computed in 64 bits so that it can't wrap around at 32.
  if (size < u64{width} * height * kBytesPerPixel) {
    dev_err(dev, "%s(%s): Rotation buffer too small: %d\n", function, name, size);
    return -EINVAL;
  }
  if (width > kWidest) {
    dev_err(dev, "%s(%s): Panel width should not exceed 1366 pixels: %d\n", function, name, width);
    return -EINVAL;
  }
  ltdc->regs.write(Ltdc::rotation0, address);
  ltdc->regs.write(Ltdc::rotation1, address + size / 2);
  ltdc->regs.write(Ltdc::rotation_line, (width + 8) / 10 << 6);
  return 0;
}

// --- The layer ---

class Layer {
 public:
  explicit Layer(const vexa_ltdc_priv *ltdc) : ltdc_{ltdc} {}
  u32 read(LtdcLayerReg reg) const { return ltdc_->regs.read(Reg32{offset(reg)}); }
  void write(LtdcLayerReg reg, u32 value) const { ltdc_->regs.write(Reg32{offset(reg)}, value); }
  void set(LtdcLayerReg reg, u32 mask, u32 value) const { write(reg, (read(reg) & ~mask) | (value & mask)); }

 private:
  u32 offset(LtdcLayerReg reg) const { return ltdc_->layout->layer_regs[reg]; }
  const vexa_ltdc_priv *ltdc_;
};

vexa_ltdc_pix_fmt format_of(video_log2_bpp l2bpp) {
  switch (l2bpp) {
    case VIDEO_BPP16: return PF_RGB565;
    case VIDEO_BPP32: return PF_ARGB8888;
    case VIDEO_BPP8: return PF_L8;
    default: log_warning(UCLASS_VIDEO, "warning %dbpp not supported yet, %dbpp instead\n", 1 << l2bpp, 16);
  }
  return PF_RGB565;
}

bool has_alpha(vexa_ltdc_pix_fmt format) {
  return format == PF_ARGB8888 || format == PF_ARGB1555 || format == PF_ARGB4444 || format == PF_AL44 ||
         format == PF_AL88;
}

// Where the controller starts to read the frame buffer, and in which direction it continues.
struct ReadingOrder {
  ulong start;
  // `upwards` makes ltdc_set_layer1 write a negative pitch, and `backwards` sets a bit in the
  // layer's control register.
  bool upwards, backwards;
};
ReadingOrder reading_order(ulong address, ulong pitch, ulong lines, u32 rotation) {
  switch (rotation) {
    // With a pitch of 2560 bytes, reading starts at byte 2559, the last one of the first line, and
    // goes backwards from there.
    case 90: return {address + pitch - 1, false, true};
    case 180: return {address + pitch + lines * pitch - 2, true, true};
    case 270: return {address + lines * pitch - 1, true, false};
    default: return {address, false, false};
  }
}

void set_window(const vexa_ltdc_priv *ltdc, const Layer &layer, u32 rotation) {
  // The register holds the last column and line of the back porch. With a sync pulse of 10 and a
  // back porch of 20 pixels that is 29, so an uncropped picture 1280 wide gets the window 30 to
  // 1309.
  auto [horizontal, vertical] = read_pair(ltdc, Ltdc::back_porch);
  // ltdc_set_mode wrote the two values swapped for a quarter turn; this puts them back into the
  // frame buffer's directions.
  if (on_its_side(rotation)) std::swap(horizontal, vertical);
  constexpr u32 kWindow = 0x0fff0fff;
  layer.set(kWindowHorizontal, kWindow,
            (horizontal + ltdc->crop_x + 1) | (horizontal + ltdc->crop_x + ltdc->crop_w) << 16);
  layer.set(kWindowVertical, kWindow, (vertical + ltdc->crop_y + 1) | (vertical + ltdc->crop_y + ltdc->crop_h) << 16);
}

}  // namespace

const LtdcLayout *ltdc_layout(u32 version) {
  for (const auto &row : kVersions)
    if (row.version == version) return &row.layout;
  return nullptr;
}

void ltdc_set_mode(udevice *dev, const vexa_ltdc_priv *ltdc, const display_timing &timing, u32 rotation) {
  const Mmio &regs = ltdc->regs;
  struct Ends {  // the last pixel or line of each part, counted from the start of the sync pulse
    u32 sync, back, active, total;
  };
  auto ends = [](u32 sync, u32 back, u32 active, u32 front) {
    // Counting starts at 0, hence the -1. Sync 10, back porch 20, active 1280 and front porch 30
    // give 9, 29, 1309 and 1339.
    return Ends{sync - 1, sync + back - 1, sync + back + active - 1, sync + back + active + front - 1};
  };
  Ends columns = ends(timing.hsync_len.typ, timing.hback_porch.typ, timing.hactive.typ, timing.hfront_porch.typ);
  Ends lines = ends(timing.vsync_len.typ, timing.vback_porch.typ, timing.vactive.typ, timing.vfront_porch.typ);
  bool turned = on_its_side(rotation);
  if (turned) {
    set_up_rotation_buffers(dev, ltdc, timing.hactive.typ, timing.vactive.typ);  // reports errors itself
    std::swap(columns, lines);
  }
  write_pair(ltdc, Ltdc::sync, {columns.sync, lines.sync});
  write_pair(ltdc, Ltdc::back_porch, {columns.back, lines.back});
  write_pair(ltdc, Ltdc::active, {columns.active, lines.active});
  write_pair(ltdc, Ltdc::total, {columns.total, lines.total});
  regs.set_bits(Ltdc::line_interrupt, lines.active + 1);

  constexpr u32 kPolarities = Ltdc::hsync_high | Ltdc::vsync_high | Ltdc::enable_low | Ltdc::clock_falling;
  u32 polarity = Ltdc::hsync_high(timing.flags & DISPLAY_FLAGS_HSYNC_HIGH) |
                 Ltdc::vsync_high(timing.flags & DISPLAY_FLAGS_VSYNC_HIGH) |
                 Ltdc::enable_low(timing.flags & DISPLAY_FLAGS_DE_LOW) |
                 Ltdc::clock_falling(timing.flags & DISPLAY_FLAGS_PIXDATA_NEGEDGE);
  regs.write(Ltdc::control,
             (regs.read(Ltdc::control) & ~(kPolarities | Ltdc::turned)) | polarity | Ltdc::turned(turned));
  regs.write(Ltdc::background, ltdc->bg_col_argb);
}

void ltdc_set_layer1(const vexa_ltdc_priv *ltdc, ulong address, u32 rotation) {
  Layer layer{ltdc};
  set_window(ltdc, layer, rotation);
  layer.write(kDefaultColour, ltdc->bg_col_argb);

  // At 16 bits per pixel l2bpp is 4, so 1280 pixels make a pitch of 1280 * 16 / 8 = 2560 bytes.
  u32 pitch = ltdc->crop_w * (1 << ltdc->l2bpp) / 8;
  u32 bus_bytes = (8u << ltdc->regs.get(Ltdc::bus_width)) / 8;
  ReadingOrder order = reading_order(address, pitch, ltdc->crop_h, rotation);
  // The high half is the step from line to line, the low half the bytes of a line plus the bus
  // width less one. With a pitch of 2560 and a bus of 8 bytes, the low half is 2567. Upwards, the
  // step is negative in 13-bit two's complement: 8192 - 2560 = 5632.
  layer.set(kBufferLineLength, 0x1fff1fff, (order.upwards ? -pitch : pitch) << 16 | ((pitch + bus_bytes - 1) & 0x1fff));

  vexa_ltdc_pix_fmt format = format_of(ltdc->l2bpp);
  const vexa_ltdc_pix_fmt *formats = ltdc->layout->pix_fmt, *found = std::find(formats, formats + kFormats, format);
  if (found == formats + kFormats) {
    log_err(UCLASS_VIDEO, "invalid pixel format\n");
    // The layer isn't switched on in this case. It happens, for example, with PF_L8 on the
    // versions that use pix_fmt_a2.
    return;
  }
  layer.set(kPixelFormat, 7, u32(found - formats));
  layer.set(kConstantAlpha, 0xff, ltdc->alpha);
  layer.set(kBlending, 0x707, has_alpha(format) ? 0x607 : 0x405);
  layer.set(kBufferLineCount, 0x7ff, ltdc->crop_h);
  layer.write(kBufferAddress, u32(order.start));
  constexpr u32 kLayerOn = 1, kBackwards = 0x100;
  // Comes last, so that the layer is switched on only when its window, format and buffer are set.
  layer.write(kLayerControl, layer.read(kLayerControl) | kLayerOn | (order.backwards ? kBackwards : 0));
}

}  // namespace tarn
