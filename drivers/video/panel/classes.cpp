// The classes of panels, backlights and video bridges.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/video/panel/panel.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int request_optional(udevice *dev, const char *name, gpio_desc *line, ulong flags) {
  int error = gpio_request_by_name(dev, name, 0, line, flags);
  return error == -ENOENT ? 0 : error;
}

int video_bridge_pre_probe(udevice *dev) {
  auto *priv = uclass_priv<video_bridge_priv>(dev);
  int error = request_optional(dev, "sleep-gpios", &priv->sleep, GDF_OUT);
  if (!error) error = request_optional(dev, "reset-gpios", &priv->reset, GDF_OUT);
  if (!error) error = request_optional(dev, "hotplug-gpios", &priv->hotplug, GDF_IN);
  return error;
}

}  // namespace

int panel_enable_backlight(udevice *dev) {
  const auto *ops = driver_ops<panel_ops>(dev);
  return ops->enable_backlight ? ops->enable_backlight(dev) : -ENOSYS;
}

int panel_get_display_timing(udevice *dev, display_timing *timing) {
  const auto *ops = driver_ops<panel_ops>(dev);
  return ops->get_display_timing ? ops->get_display_timing(dev, timing) : -ENOSYS;
}

int panel_find_display_timing(udevice *dev, display_timing *timing) {
  if (panel_get_display_timing(dev, timing))
    if (int error = ofnode_decode_display_timing(dev_ofnode(dev), 0, timing)) return error;
  // The controllers divide by some of these, and store the others minus one, so none may be 0.
  for (const timing_entry &entry :
       {timing->pixelclock, timing->hactive, timing->hsync_len, timing->vactive, timing->vsync_len})
    if (!entry.typ) return -EINVAL;
  return 0;
}

int backlight_enable(udevice *dev) {
  const auto *ops = driver_ops<backlight_ops>(dev);
  return ops->enable ? ops->enable(dev) : -ENOSYS;
}

int backlight_set_brightness(udevice *dev, int percent) {
  const auto *ops = driver_ops<backlight_ops>(dev);
  return ops->set_brightness ? ops->set_brightness(dev, percent) : -ENOSYS;
}

int video_bridge_power_on(udevice *dev, const char *supply, udevice **regulator, const char *name) {
  int error = device_get_supply_regulator(dev, supply, regulator);
  if (error && error != -ENOENT) {
    dev_err(dev, "Warning: cannot get %s supply\n", name);
    return error;
  }
  return *regulator ? regulator_set_enable_if_allowed(*regulator, true) : 0;
}

int video_bridge_attach(udevice *dev) {
  const auto *ops = driver_ops<video_bridge_ops>(dev);
  return ops->attach ? ops->attach(dev) : -ENOSYS;
}

int video_bridge_set_backlight(udevice *dev, int percent) {
  const auto *ops = driver_ops<video_bridge_ops>(dev);
  return ops->set_backlight ? ops->set_backlight(dev, percent) : -ENOSYS;
}

UCLASS_DRIVER(panel) = {.name = "panel", .id = UCLASS_PANEL};
UCLASS_DRIVER(backlight) = {.name = "backlight", .id = UCLASS_PANEL_BACKLIGHT};
UCLASS_DRIVER(video_bridge) = {
    .name = "video_bridge",
    .id = UCLASS_VIDEO_BRIDGE,
    .pre_probe = video_bridge_pre_probe,
    .per_device_auto = sizeof(video_bridge_priv),
};

}  // namespace tarn
