// The SoC's display controller. It continuously reads the frame buffer and sends it through a bridge to the panel.
#include "drivers/video/vexa/vexa_ltdc.h"

#include <cstring>

#include "common/console/log.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "drivers/pinctrl/pinctrl.h"
#include "drivers/reset/reset.h"
#include "drivers/soc/soc.h"
#include "drivers/video/panel/panel.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Brings up the display at probe time in one fixed sequence: firewall access, output selection,
// clocks, hardware version, bridge and panel, pixel clock and reset, and then the picture. The
// steps share vexa_ltdc_priv, which the functions that program the timings and the layer read as
// well. An Access object in vexa_ltdc_probe undoes clocks and firewall access when a later step
// fails. Binding only states how much memory the frame buffer needs, and removal gives back just
// the firewall access.
int get_access(udevice *dev, ofnode node, const char *group, const char *name, ofnode_phandle_args *args) {
  int index = ofnode_stringlist_search(node, "access-controller-names", group);
  if (index < 0) return index;
  if (int error =
          ofnode_parse_phandle_with_args(node, "access-controllers", "#access-controller-cells", 0, index, args)) {
    dev_err(dev, "Can not get access-controllers to %s registers\n", name);
    return error;
  }
  int error = vexa_rifsc_grant_access_by_id(node, args->args[0]);
  if (error) dev_err(dev, "Fail to get access to %s registers\n", name);
  return error;
}

// Grants both groups or none: if the second one is refused, the first is given back here, so the
// caller must not call release_firewall after an error. The IDs stay in `ltdc` for the later
// release.
int pass_firewall(udevice *dev, vexa_ltdc_priv *ltdc) {
  if (int error = get_access(dev, dev_ofnode(dev), "cmn", "common", &ltdc->args_cmn)) return error;
  int error = get_access(dev, dev_read_subnode(dev, "l1l2"), "l1l2", "l1l2", &ltdc->args_l1l2);
  if (error) vexa_rifsc_release_access_by_id(dev_ofnode(dev), ltdc->args_cmn.args[0]);
  return error;
}

void release_firewall(udevice *dev, const vexa_ltdc_priv *ltdc) {
  vexa_rifsc_release_access_by_id(dev_read_subnode(dev, "l1l2"), ltdc->args_l1l2.args[0]);
  vexa_rifsc_release_access_by_id(dev_ofnode(dev), ltdc->args_cmn.args[0]);
}

// What a failed probe has to release: clocks and firewall access. A working display keeps them.
struct Access {
  udevice *dev;
  const vexa_ltdc_priv *ltdc;
  clk bus = {}, pixel = {};
  // Each flag is set only after its clock has been enabled, so the destructor never disables a
  // clock that wasn't switched on. `kept` turns the whole clean-up off.
  bool bus_on = false, pixel_on = false, kept = false;

  ~Access() {
    if (kept) return;
    if (pixel_on) clk_disable(&pixel);
    if (bus_on) clk_disable(&bus);
    release_firewall(dev, ltdc);
  }
};

// The system controller decides which bridge gets the pixels.
constexpr uint kOutputSelection = 0x5000;
constexpr uint kToLvds = 1, kToDsi = 2;

// Selects the DSI bridge for now, as the real bridge isn't known yet; attach_bridge changes this
// for LVDS. Without the property, `*syscon` stays null and attach_bridge leaves the selection
// alone.
int select_output(udevice *dev, regmap **syscon) {
  *syscon = nullptr;
  if (!dev_read_prop(dev, "zq,syscon")) return 0;
  regmap *map = syscon_regmap_lookup_by_phandle(dev, "zq,syscon");
  if (is_error(map)) {
    dev_err(dev, "%s\n", pointer_error(map) == -EINVAL ? "unable to find syscon device" : "Fail to get Syscon regmap");
    return pointer_error(map);
  }
  *syscon = map;
  return regmap_write(map, kOutputSelection, kToDsi);
}

int switch_on(udevice *dev, const char *name, clk *clock, const char *purpose) {
  if (int error = clk_get_by_name(dev, name, clock)) {
    dev_err(dev, "%s clock get error %d\n", purpose, error);
    return error;
  }
  int error = clk_enable(clock);
  if (error) dev_err(dev, "%s clock enable error %d\n", purpose, error);
  return error;
}

int start_clocks(Access *access) {
  udevice *dev = access->dev;
  // The bus clock is optional: a device tree without this name isn't an error, but a listed clock
  // that can't be enabled is.
  if (dev_read_stringlist_search(dev, "clock-names", "bus") >= 0) {
    if (int error = switch_on(dev, "bus", &access->bus, "bus")) return error;
    access->bus_on = true;
  }
  if (int error = switch_on(dev, "lcd", &access->pixel, "peripheral")) return error;
  access->pixel_on = true;
  return 0;
}

int find_bridge_and_panel(udevice *dev, vexa_ltdc_priv *ltdc) {
  ofnode port = dev_read_subnode(dev, "port");
  if (!ofnode_valid(port)) {
    dev_err(dev, "%s(%s): 'port' subnode not found\n", __func__, dev_read_name(dev));
    return -EINVAL;
  }
  int error = -EINVAL;
  for (ofnode endpoint : ofnode_subnodes(port)) {
    ltdc->bridge = video_device_around(video_remote_endpoint(endpoint), UCLASS_VIDEO_BRIDGE);
    error = device_probe(ltdc->bridge);
    if (error) continue;
    ltdc->panel = video_bridge_find_panel(ltdc->bridge);
    if (ltdc->panel) return 0;
    // device_probe left 0 in `error`. Without this line, a last bridge that has no panel would
    // make the function return success with a null panel.
    error = -EINVAL;
  }
  dev_err(dev, "No panel found: %d\n", error);
  return error;
}

int prepare_panel(udevice *dev, vexa_ltdc_priv *ltdc, clk *pixel, display_timing *timing) {
  if (int error = find_bridge_and_panel(dev, ltdc)) return error;
  if (int error = panel_find_display_timing(ltdc->panel, timing)) {
    dev_err(dev, "decode display timing error %d\n", error);
    return error;
  }
  ulong rate = clk_set_rate(pixel, timing->pixelclock.typ);
  if (clk_rate_is_error(rate))
    dev_warn(dev, "fail to set pixel clock %d hz, ret=%ld\n", timing->pixelclock.typ, long(rate));
  reset_ctl reset;
  if (int error = reset_get_by_index(dev, 0, &reset)) {
    dev_err(dev, "missing ltdc hardware reset\n");
    return error;
  }
  return reset_deassert(&reset);
}

int attach_bridge(udevice *dev, const vexa_ltdc_priv *ltdc, regmap *syscon) {
  // The choice rests on the bridge's device name, which must begin with "lvds"; any other bridge
  // keeps the DSI setting from select_output.
  if (syscon && !strncmp(ltdc->bridge->name, "lvds", 4))
    if (int error = regmap_write(syscon, kOutputSelection, kToLvds)) return error;
  if (int error = video_bridge_attach(ltdc->bridge)) return error;
  pinctrl_select_state(dev, "sleep");  // the controller's own pins aren't needed: the pixels go through the bridge
  return 0;
}

void show(udevice *dev, vexa_ltdc_priv *ltdc, const display_timing &timing) {
  ltdc->l2bpp = VIDEO_BPP16;
  ltdc->bg_col_argb = 0xffffffff;
  ltdc->crop_x = ltdc->crop_y = 0;
  ltdc->crop_w = timing.hactive.typ;
  ltdc->crop_h = timing.vactive.typ;
  ltdc->alpha = 0xff;
  bool can_turn = ofnode_device_is_compatible(dev_ofnode(dev), "zq,vexor25-ltdc");
  u32 rotation = can_turn ? dev_read_u32_default(ltdc->panel, "rotation", 0) : 0;
  // ltdc_set_mode must come first, because ltdc_set_layer1 reads the back porch register to place
  // its window.
  ltdc_set_mode(dev, ltdc, timing, rotation);
  ltdc_set_layer1(ltdc, uclass_plat<video_uc_plat>(dev)->base, rotation);
  // Requested after the last layer register has been written, so that one reload covers them all;
  // the controller is switched on last.
  ltdc->regs.set(Ltdc::reload_now, true);
  ltdc->regs.set(Ltdc::on, true);

  auto *screen = uclass_priv<video_priv>(dev);
  screen->xsize = u16(timing.hactive.typ);
  screen->ysize = u16(timing.vactive.typ);
  screen->bpix = ltdc->l2bpp;
}

int find_registers(udevice *dev, vexa_ltdc_priv *ltdc) {
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) {
    dev_err(dev, "ltdc dt register address error\n");
    return -EINVAL;
  }
  ltdc->regs = Mmio{address};
  return 0;
}

int vexa_ltdc_probe(udevice *dev) {
  auto *ltdc = priv<vexa_ltdc_priv>(dev);
  if (int error = pass_firewall(dev, ltdc)) return error;
  // From here on, every early return releases what has been acquired. The object must not be
  // created before pass_firewall succeeds, since its destructor releases both groups.
  Access access{dev, ltdc};
  regmap *syscon;
  display_timing timing;
  if (int error = select_output(dev, &syscon)) return error;
  if (int error = find_registers(dev, ltdc)) return error;
  if (int error = start_clocks(&access)) return error;
  // First access to the controller's registers, so firewall access and the clocks must be in place
  // by now.
  ltdc->hw_version = ltdc->regs.read(Ltdc::identification);
  ltdc->layout = ltdc_layout(ltdc->hw_version);
  if (!ltdc->layout) {
    dev_err(dev, "Hardware version 0x%x not supported\n", ltdc->hw_version);
    return -ENODEV;
  }
  if (int error = prepare_panel(dev, ltdc, &access.pixel, &timing)) return error;
  if (int error = attach_bridge(dev, ltdc, syscon)) return error;
  show(dev, ltdc, timing);
  constexpr int kBrightness = 80;
  if (int error = video_bridge_set_backlight(ltdc->bridge, kBrightness)) {
    dev_err(dev, "fail to set backlight\n");
    return error;
  }
  // The controller reads the picture from memory, so what the CPU has drawn must be flushed from
  // its data cache to become visible.
  video_set_flush_dcache(dev, true);
  access.kept = true;
  return 0;
}

// The clocks stay on, so that the picture stays visible for the operating system.
int vexa_ltdc_remove(udevice *dev) {
  release_firewall(dev, priv<vexa_ltdc_priv>(dev));
  return 0;
}

int vexa_ltdc_bind(udevice *dev) {
  // Two bytes per pixel, matching VIDEO_BPP16 in show: 1920 * 1200 * 2 is 4,608,000 bytes, exactly
  // 1125 pages of 4096. A panel with more pixels needs a larger value here.
  constexpr uint kLargestPicture = 1920 * 1200 * 2;
  auto *request = uclass_plat<video_uc_plat>(dev);
  request->align = 2 * MiB;
  request->size = align_up(kLargestPicture, 4096u);
  return 0;
}

constexpr udevice_id vexa_ltdc_ids[] = {{"zq,vexa-ltdc"}, {"zq,vexor21-ltdc"}, {"zq,vexor25-ltdc"}, {}};

}  // namespace

DRIVER(vexa_ltdc) = {
    .name = "vexa_display",
    .id = UCLASS_VIDEO,
    .of_match = vexa_ltdc_ids,
    .bind = vexa_ltdc_bind,
    .probe = vexa_ltdc_probe,
    .remove = vexa_ltdc_remove,
    .priv_auto = sizeof(vexa_ltdc_priv),
    .flags = DRVF_OS_PREPARE,
};

}  // namespace tarn
