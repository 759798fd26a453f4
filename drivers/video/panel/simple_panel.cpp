// Panels that need no commands: a supply, an enable line and a backlight, described by the device tree.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/video/dsi/mipi_dsi.h"
#include "drivers/video/panel/panel.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Runs panels that work as soon as they have power, an enable signal and light. The supply,
// backlight and enable line are looked up before probe, and each may be missing. Probe switches on
// the supply, and the enable line is raised on the first request for the backlight or its
// brightness. A panel on a DSI link also gets its link settings in probe, for the bridge to read.
struct simple_panel_priv {
  udevice *reg, *backlight;  // either may be missing
  gpio_desc enable;
};

// PANEL_NON_DSI is 0, which is also the driver data of the table entries that give none.
enum PanelKind : ulong { PANEL_NON_DSI, PANASONIC_VVX10F004B00 };

constexpr mipi_dsi_panel_plat panasonic_vvx10f004b00 = {
    .lanes = 4,
    .format = MIPI_DSI_FMT_RGB888,
    .mode_flags = MIPI_DSI_MODE_VIDEO | MIPI_DSI_MODE_VIDEO_SYNC_PULSE | 1 << 10,
};

// Resources that the panel's node doesn't name are optional. Failing to get one that it names is an error.
int unless_missing(udevice *dev, const char *property, int error) {
  // A node without "backlight" gives -ENOENT, which becomes 0 here, and the methods below then
  // find a null pointer. Other errors stop the driver.
  if (!error || error == -ENOENT) return 0;
  dev_err(dev, "Cannot get %s: ret=%d\n", property, error);
  return error;
}

int simple_panel_of_to_plat(udevice *dev) {
  auto *panel = priv<simple_panel_priv>(dev);
  auto get = [dev](const char *property, uclass_id type, udevice **device) {
    return unless_missing(dev, property, uclass_get_device_by_phandle(type, dev, property, device));
  };
  if (int error = get("power-supply", UCLASS_REGULATOR, &panel->reg)) return error;
  if (int error = get("backlight", UCLASS_PANEL_BACKLIGHT, &panel->backlight)) return error;
  constexpr char kEnable[] = "enable-gpios";
  // The line is only requested here. Setting it to 1 is left to switched_on().
  return unless_missing(dev, kEnable, gpio_request_by_name(dev, kEnable, 0, &panel->enable, GDF_OUT));
}

int simple_panel_probe(udevice *dev) {
  auto *panel = priv<simple_panel_priv>(dev);
  if (panel->reg) {
    if (int error = regulator_set_enable_if_allowed(panel->reg, true)) return error;
  }
  // This overwrites the whole structure, including its device pointer, so it has to happen before
  // the bridge sets that pointer. Other panels keep zero lanes, by which a DSI bridge can tell
  // that they aren't DSI panels.
  if (dev_get_driver_data(dev) == PANASONIC_VVX10F004B00) *plat<mipi_dsi_panel_plat>(dev) = panasonic_vvx10f004b00;
  return 0;
}

const simple_panel_priv *switched_on(udevice *dev) {
  auto *panel = priv<simple_panel_priv>(dev);
  // Both backlight operations come through here, so either one may be called first. Setting the
  // line again does no harm.
  if (dm_gpio_is_valid(&panel->enable)) dm_gpio_set_value(&panel->enable, 1);
  return panel;
}

int simple_panel_enable_backlight(udevice *dev) {
  udevice *light = switched_on(dev)->backlight;
  // Having no backlight counts as success, since raising the enable line may be all that the panel
  // needs.
  return light ? backlight_enable(light) : 0;
}

int simple_panel_set_backlight(udevice *dev, int percent) {
  udevice *light = switched_on(dev)->backlight;
  return light ? backlight_set_brightness(light, percent) : 0;
}

int simple_panel_get_display_timing(udevice *dev, display_timing *timing) {
  return ofnode_decode_display_timing(dev_ofnode(dev), 0, timing);
}

constexpr panel_ops simple_panel_ops = {
    .enable_backlight = simple_panel_enable_backlight,
    .set_backlight = simple_panel_set_backlight,
    .get_display_timing = simple_panel_get_display_timing,
};

constexpr udevice_id simple_panel_ids[] = {
    {"simple-panel"},      {"auo,b133xtn01"},   {"auo,b116xw03"},
    {"auo,b133htn01"},     {"boe,nv140fhmn49"}, {"lg,lb070wv8"},
    {"sharp,lq123p1jx31"}, {"boe,nv101wxmn51"}, {"panasonic,vvx10f004b00", PANASONIC_VVX10F004B00},
    {"panel-dpi"},         {"panel-lvds"},      {},
};

}  // namespace

DRIVER(simple_panel) = {
    .name = "simple_panel",
    .id = UCLASS_PANEL,
    .of_match = simple_panel_ids,
    .probe = simple_panel_probe,
    .of_to_plat = simple_panel_of_to_plat,
    .priv_auto = sizeof(simple_panel_priv),
    .plat_auto = sizeof(mipi_dsi_panel_plat),
    .ops = &simple_panel_ops,
};

}  // namespace tarn
