// The common part of the panels on a DSI bus.
#include "drivers/video/panel/dsi_panel.h"

#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"

namespace tarn {

int dsi_panel_get_supply(udevice *dev, bool required) {
  int error = device_get_supply_regulator(dev, "power-supply", &priv<dsi_panel_priv>(dev)->reg);
  if (!error || (error == -ENOENT && !required)) return 0;
  dev_err(dev, "Warning: cannot get power supply\n");
  return error;
}

int dsi_panel_get_reset(udevice *dev, const char *complaint) {
  int error = gpio_request_by_name(dev, "reset-gpios", 0, &priv<dsi_panel_priv>(dev)->reset, GDF_OUT);
  if (error) dev_err(dev, "%s: cannot get reset GPIO\n", complaint);
  return error == -ENOENT ? 0 : error;
}

int dsi_panel_get_backlight(udevice *dev) {
  int error =
      uclass_get_device_by_phandle(UCLASS_PANEL_BACKLIGHT, dev, "backlight", &priv<dsi_panel_priv>(dev)->backlight);
  if (error) dev_err(dev, "Cannot get backlight: ret=%d\n", error);
  return error;
}

int dsi_panel_start(udevice *dev, ulong ready_after_ms) {
  auto *panel = priv<dsi_panel_priv>(dev);
  if (panel->reg) {
    if (int error = regulator_set_enable_if_allowed(panel->reg, true)) return error;
  }
  if (dm_gpio_is_valid(&panel->reset)) {
    dm_gpio_set_value(&panel->reset, 1);
    mdelay(1);
    dm_gpio_set_value(&panel->reset, 0);
    mdelay(ready_after_ms);
  }
  auto *link = plat<mipi_dsi_panel_plat>(dev);
  link->lanes = 2;
  link->format = MIPI_DSI_FMT_RGB888;
  link->mode_flags = MIPI_DSI_MODE_VIDEO | MIPI_DSI_MODE_VIDEO_BURST | MIPI_DSI_MODE_NO_EOT_PACKET | MIPI_DSI_MODE_LPM;
  return 0;
}

}  // namespace tarn
