// The devices that are connected to a display controller: bridges that forward its pixels, panels that show them, and
// their backlights.
#pragma once

#include "drivers/core/device.h"
#include "drivers/gpio/gpio.h"

namespace tarn {

struct display_timing;
struct mipi_dsi_device;

// Operations that a driver doesn't implement return -ENOSYS.
struct panel_ops {
  int (*enable_backlight)(udevice *dev);  // DSI panels also send their set-up commands here
  int (*set_backlight)(udevice *dev, int percent);
  int (*get_display_timing)(udevice *dev, display_timing *timing);
};
[[nodiscard]] int panel_enable_backlight(udevice *dev);
[[nodiscard]] int panel_get_display_timing(udevice *dev, display_timing *timing);
// Gets the timings from the panel's driver or, if that has none, from the panel's node.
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
// Switches on an optional supply of the bridge. `name` is used in the error message.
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

// Follows the endpoints of a bridge's "ports" to the connected panel, which may not have been probed yet. Returns null
// if there is none.
udevice *video_bridge_find_panel(udevice *bridge);
// Returns the device of a class that belongs to a node or to its nearest ancestor, or null if there is none.
udevice *video_device_around(ofnode node, uclass_id id);
// Returns the node at the other end of an endpoint, or an invalid node if there is none.
ofnode video_remote_endpoint(ofnode endpoint);

}  // namespace tarn
