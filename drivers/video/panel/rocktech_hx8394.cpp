// Rocktech panels with the HX8394 controller.
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/video/panel/dsi_panel.h"

namespace tarn {
namespace {

// Drives a DSI panel with one fixed timing and a fixed list of register writes, built at compile
// time. The supply, backlight and reset line are looked up first, and probe then starts the panel.
// The writes wait until enable_backlight, because they go through the DSI device that the bridge
// stores in the platform data when it attaches.
constexpr display_timing default_timing = typical_timing(54'000'000, 720, 48, 48, 9, 1280, 12, 12, 5);

constexpr DsiWrite filled_write(u8 command, u8 count, u8 value) {
  // The length includes the command byte: filled_write(0xd3, 33, 0x00) gives a message of 34
  // bytes, of which the loop fills bytes 1 to 33.
  DsiWrite write = {u8(1 + count), {command}};
  for (int i = 1; i <= count; i++) write.message[i] = value;
  return write;
}

// A linear gamma curve, the same for positive and negative voltages.
constexpr DsiWrite gamma_write(u8 command) {
  constexpr int kSteps = 29, kBrightest = 0x7f;
  DsiWrite write = {1 + 2 * kSteps, {command}};
  // Steps 0, 1, 14 and 28 become 0, 4, 63 and 127. The two copies fill bytes 1 to 29 and 30 to 58.
  for (int i = 0; i < kSteps; i++)
    write.message[1 + i] = write.message[1 + kSteps + i] = u8(i * kBrightest / (kSteps - 1));
  return write;
}

// The right values for the gate timing (0xd3), the order of the gate lines (0xd5, 0xd6) and the gamma curve (0xe0)
// depend on the panel's glass. These are neutral ones: a product with this panel should use those from the
// manufacturer's data sheet.
constexpr u8 kUnused = 0x18;
// Sent from top to bottom. 0xb1 and 0xbd come back with other values, so the entries can't be
// sorted or merged.
constexpr DsiWrite kRegisters[] = {
    dsi_write(0xb9, 0xff, 0x83, 0x94),
    dsi_write(0xba, 0x61, 0x03, 0x68, 0x6b, 0xb2, 0xc0),
    dsi_write(0xb1, 0x48, 0x12, 0x72, 0x09, 0x32, 0x54, 0x71, 0x71, 0x57, 0x47),
    dsi_write(0xb2, 0x00, 0x80, 0x64, 0x0c, 0x0d, 0x2f),
    dsi_write(0xb4, 0x73, 0x74, 0x73, 0x74, 0x73, 0x74, 0x01, 0x0c, 0x86, 0x75, 0x00, 0x3f, 0x73, 0x74, 0x73, 0x74,
              0x73, 0x74, 0x01, 0x0c, 0x86),
    filled_write(0xd3, 33, 0x00),
    filled_write(0xd5, 44, kUnused),
    filled_write(0xd6, 44, kUnused),
    dsi_write(0xb6, 0x92, 0x92),
    gamma_write(0xe0),
    dsi_write(0xc0, 0x1f, 0x31),
    dsi_write(0xcc, 0x03),
    dsi_write(0xd4, 0x02),
    dsi_write(0xbd, 0x02),
    dsi_write(0xd8, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff),
    dsi_write(0xbd, 0x00),
    dsi_write(0xbd, 0x01),
    dsi_write(0xb1, 0x00),
    dsi_write(0xbd, 0x00),
    dsi_write(0xbf, 0x40, 0x81, 0x50, 0x00, 0x1a, 0xfc, 0x01),
    dsi_write(0xc6, 0xed),
    dsi_write(MIPI_DCS_SET_ADDRESS_MODE, 0x02),
};

void hx8394_dcs_write_buf(udevice *dev, const DsiWrite &write) {
  // A failed write is logged but not returned, so the rest of the table is still sent.
  long sent = mipi_dsi_dcs_write_buffer(plat<mipi_dsi_panel_plat>(dev)->device, write.message, write.length);
  if (sent < 0) dev_err(dev, "MIPI DSI DCS write buffer failed: %d\n", int(sent));
}

int hx8394_panel_enable_backlight(udevice *dev) {
  mipi_dsi_device *device = plat<mipi_dsi_panel_plat>(dev)->device;
  if (int error = mipi_dsi_attach(device); error < 0) return error;
  for (const DsiWrite &write : kRegisters) hx8394_dcs_write_buf(dev, write);
  if (int error = mipi_dsi_dcs_exit_sleep_mode(device)) return error;
  // Gives the panel time to leave sleep mode before it is told to show a picture.
  mdelay(120);
  if (int error = mipi_dsi_dcs_set_display_on(device)) return error;
  mdelay(50);
  // The backlight comes last, when the panel has been set up and switched on.
  return backlight_enable(priv<dsi_panel_priv>(dev)->backlight);
}

// A frame takes 825 x 1309 = 1,079,925 clocks including blanking, so 54 MHz gives about 50 frames
// per second.
int hx8394_panel_get_display_timing(udevice *dev, display_timing *timing) { return *timing = default_timing, 0; }

int hx8394_panel_of_to_plat(udevice *dev) {
  if (int error = dsi_panel_get_supply(dev, true)) return error;
  if (int error = dsi_panel_get_backlight(dev)) return error;
  return dsi_panel_get_reset(dev, "Warning");
}

int hx8394_panel_probe(udevice *dev) { return dsi_panel_start(dev, 50); }

constexpr panel_ops hx8394_panel_ops = {
    .enable_backlight = hx8394_panel_enable_backlight,
    .get_display_timing = hx8394_panel_get_display_timing,
};
constexpr udevice_id hx8394_panel_ids[] = {{"rocktech,rk055mhd042a0"}, {}};

}  // namespace

DRIVER(hx8394_panel) = {
    .name = "hx8394_panel",
    .id = UCLASS_PANEL,
    .of_match = hx8394_panel_ids,
    .probe = hx8394_panel_probe,
    .of_to_plat = hx8394_panel_of_to_plat,
    .priv_auto = sizeof(dsi_panel_priv),
    .plat_auto = sizeof(mipi_dsi_panel_plat),
    .ops = &hx8394_panel_ops,
};

}  // namespace tarn
