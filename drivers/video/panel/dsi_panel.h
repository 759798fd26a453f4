// The common part of the panels on a DSI bus: supply, reset line and backlight, and tables of commands that set up a
// panel.
#pragma once

#include <span>

#include "devicetree/ofnode.h"
#include "drivers/video/dsi/mipi_dsi.h"
#include "drivers/video/panel/panel.h"

namespace tarn {

struct dsi_panel_priv {
  udevice *reg, *backlight;  // may be missing
  gpio_desc reset;
};

// Steps of the drivers' of_to_plat. Get the reset line last: it would stay claimed if a later step failed.
[[nodiscard]] int dsi_panel_get_supply(udevice *dev, bool required);
[[nodiscard]] int dsi_panel_get_reset(udevice *dev, const char *complaint);
[[nodiscard]] int dsi_panel_get_backlight(udevice *dev);

// Powers and resets the panel, and stores the pixel format and link settings for the bridge.
[[nodiscard]] int dsi_panel_start(udevice *dev, ulong ready_after_ms);

constexpr display_timing typical_timing(u32 pixel_clock, u32 hactive, u32 hfront, u32 hback, u32 hsync, u32 vactive,
                                        u32 vfront, u32 vback, u32 vsync) {
  return {
      .pixelclock = {0, pixel_clock, 0},
      .hactive = {0, hactive, 0},
      .hfront_porch = {0, hfront, 0},
      .hback_porch = {0, hback, 0},
      .hsync_len = {0, hsync, 0},
      .vactive = {0, vactive, 0},
      .vfront_porch = {0, vfront, 0},
      .vback_porch = {0, vback, 0},
      .vsync_len = {0, vsync, 0},
  };
}

// A command with its parameters, for use in tables.
struct DsiWrite {
  u8 length;  // of the message
  u8 message[59];

  u8 command() const { return message[0]; }
  std::span<const u8> parameters() const { return {message + 1, size_t(length - 1)}; }
};
template <class... Bytes>
constexpr DsiWrite dsi_write(u8 command, Bytes... parameters) {
  return {1 + sizeof...(parameters), {command, u8(parameters)...}};
}

}  // namespace tarn
