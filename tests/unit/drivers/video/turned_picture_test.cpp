// A panel that is mounted sideways, with the display controller's registers in ordinary memory.
#include "driver_model.h"
#include "drivers/video/panel/dsi_panel.h"
#include "drivers/video/vexa/vexa_ltdc.h"

namespace tarn {
namespace {

class TurnedPicture : public DriverModelTest {};

TEST_F(TurnedPicture, UsesTheRotationMemory) {
  start(R"(screen { compatible = "test,display"; rotation-memory = <&buffer>; };
           buffer: buffer { reg = <0 0x70000000 0 0x300000>; };)");
  udevice *display;
  ASSERT_EQ(uclass_find_first_device(UCLASS_VIDEO, &display), 0);
  u32 registers[0x60] = {};
  const vexa_ltdc_priv ltdc = {.regs = Mmio{ulong(registers)},
                               .l2bpp = VIDEO_BPP16,
                               .layout = ltdc_layout(0x40100),
                               .crop_w = 800,
                               .crop_h = 480,
                               .alpha = 255};
  ltdc_set_mode(display, &ltdc, typical_timing(33'000'000, 800, 210, 46, 1, 480, 22, 23, 1), 90);
  ltdc_set_layer1(&ltdc, 0x90000000, 90);
  EXPECT_EQ(take_output(), "");
  const struct {
    u32 offset, value;
  } expected[] = {
      // Horizontal and vertical timings are swapped, also for the interrupt at the end of the picture.
      {0x0c, 23 << 16 | 46},
      {0x10, 503 << 16 | 846},
      {0x14, 525 << 16 | 1056},
      {0x18, 1 << 2},
      {0x40, 847},
      // The addresses of two buffers, and the length of a line in units of ten pixels.
      {0x80, 0x70000000},
      {0x84, 0x70180000},
      {0x88, 80 << 6},
      // The layer is read backwards, from the end of its first line.
      {0x10c, 0x101},
      {0x110, 846 << 16 | 47},
      {0x114, 503 << 16 | 24},
      {0x134, 0x90000000 + 1599},
  };
  for (auto &[offset, value] : expected) EXPECT_EQ(registers[offset / 4], value) << std::hex << offset;
}

}  // namespace
}  // namespace tarn
