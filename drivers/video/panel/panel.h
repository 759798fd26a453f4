// What lies behind a display controller: bridges that send its pixels on, panels that show them, and their backlights.
#pragma once

#include "drivers/core/device.h"
#include "drivers/gpio/gpio.h"

namespace tarn {

struct display_timing;
struct mipi_dsi_device;

// Operations that a driver leaves empty give -ENOSYS.
struct panel_ops {
  int (*enable_backlight)(udevice *dev);  // of a DSI panel: sends all that it has to be told
  int (*set_backlight)(udevice *dev, int percent);
  int (*get_display_timing)(udevice *dev, display_timing *timing);
};
[[nodiscard]] int panel_enable_backlight(udevice *dev);
[[nodiscard]] int panel_get_display_timing(udevice *dev, display_timing *timing);
// From the panel's driver, or else from its node.
[[nodiscard]] int panel_find_display_timing(udevice *dev, display_timing *timing);

struct backlight_ops {
  int (*enable)(udevice *dev);
  int (*set_brightness)(udevice *dev, int percent);
};
[[nodiscard]] int backlight_enable(udevice *dev);
[[nodiscard]] int backlight_set_brightness(udevice *dev, int percent);

struct video_bridge_ops {
  int (*attach)(udevice *dev);
  int (*check_attached)(udevice *dev);
  int (*set_backlight)(udevice *dev, int percent);
  int (*read_edid)(udevice *dev, u8 *buffer, int size);
};
struct video_bridge_priv {
  gpio_desc sleep, reset, hotplug;
};
// Switches on a supply that the bridge may have; `name` is for the complaint.
[[nodiscard]] int video_bridge_power_on(udevice *dev, const char *supply, udevice **regulator, const char *name);
[[nodiscard]] int video_bridge_attach(udevice *dev);
[[nodiscard]] int video_bridge_set_backlight(udevice *dev, int percent);

// Platform data of every panel on a DSI bridge.
struct mipi_dsi_panel_plat {
  mipi_dsi_device *device;  // set by the bridge when it attaches
  uint lanes;
  int format;  // mipi_dsi_pixel_format
  ulong mode_flags;
};

// Follows the endpoints of a bridge's "ports" to the panel behind it, or says why there is none. The panel may sleep
// yet.
udevice *video_bridge_find_panel(udevice *bridge);
// The nearest device of a class among a node and those around it; null when there is none.
udevice *video_device_around(ofnode node, uclass_id id);
// The node at the other end of an endpoint; invalid when there is none.
ofnode video_remote_endpoint(ofnode endpoint);

}  // namespace tarn
