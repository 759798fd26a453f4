// The SoC's DSI output: a bridge that powers and clocks the host controller and its PHY, and connects them to the
// panel.
#include "drivers/video/vexa/vexa_dsi.h"

#include "arch/global_data.h"
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/reset/reset.h"
#include "drivers/video/dsi/dsi_host.h"
#include "drivers/video/panel/panel.h"
#include "drivers/video/vexa/vexa_dsi_tables.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Brings up a DSI link in stages that share vexa_dsi_priv. Bind creates the PLL clock and the host
// controller as children, and probe powers, clocks and identifies the block. Attach then copies
// the panel's link settings and initialises the host, handing it the PHY operations below, which
// choose the lane rate and start the PLL. Finally, set_backlight lets the panel set itself up and
// starts the host. The clock children read the register base, reference clock and format from
// their parent's private data.
enum DsiKind : ulong { kVexaDsi, kVexor25Dsi };

// The upper three bytes are the version's digits in ASCII: 0x31, 0x33, 0x30 is "130". The low byte
// is zero because check_version() masks it out.
constexpr u32 kVersion130 = 0x31333000, kVersion131 = 0x31333100, kVersion141 = 0x31343100;
constexpr int kLaneMinKbps = 80'000, kLaneMaxKbps = 2'500'000;  // limits of the PLL's output
constexpr uint kMostLanes = 4;

// --- The PHY, for the host controller ---

vexa_dsi_priv *dsi_of(void *device) { return priv<vexa_dsi_priv>(static_cast<mipi_dsi_device *>(device)->dev); }

// Relies on dsi->lane_mbps, so dsi_phy_141_get_lane_mbps() has to run first.
int dsi_phy_141_init(void *priv_data) {
  const vexa_dsi_priv *dsi = dsi_of(priv_data);
  udevice *dev = dsi->device.dev, *clock_device;
  if (int error = uclass_get_device_by_name(UCLASS_CLK, "txbyteclk", &clock_device)) {
    dev_err(dev, "Fail to get txbyte clock device: %d\n", error);
    return error;
  }
  const Mmio &regs = dsi->base;
  regs.set(DsiWrapper::command_mode_only, false);
  regs.set(DsiWrapper::colour, dsi_colour_coding(dsi->format));
  // The register stays 0 until txbyte_set_rate() has programmed the PLL and sets bits in it again.
  regs.write(DsiWrapper::phy_reset, 0);
  dsi_pulse(regs, DsiWrapper::phy_restart);
  dsi_pulse(regs, DsiWrapper::test_clear);

  clk *byte_clock = dev_get_clk_ptr(clock_device);
  // The rate passed is that of a lane in bits per second, despite the clock's name: 324 Mbps is
  // passed as 324,000,000. It must be set before the clock is enabled, because txbyte_set_rate()
  // changes nothing on a running clock.
  ulong rate = clk_set_rate(byte_clock, ulong{dsi->lane_mbps} * 1'000'000);
  // Errors come back as negative numbers cast to ulong, hence the casts.
  if (clk_rate_is_error(rate)) {
    dev_err(dev, "Set Txbyte clock error %d\n", int(long(rate)));
    return int(long(rate));
  }
  int error = clk_enable(byte_clock);
  if (error) dev_err(dev, "Txbyte clock enable error %d\n", error);
  return error;
}

int bits_per_pixel(u32 format) {
  switch (format) {
    case MIPI_DSI_FMT_RGB666_PACKED: return 18;
    case MIPI_DSI_FMT_RGB565: return 16;
    // RGB888 and the loosely packed RGB666 both take 24 bits on the link. Unknown formats are
    // treated like them, as in dsi_colour_coding().
    default: return 24;
  }
}

int dsi_phy_141_get_lane_mbps(void *priv_data, display_timing *timings, u32 lanes, u32 format, uint *lane_mbps) {
  vexa_dsi_priv *dsi = dsi_of(priv_data);
  dsi->lane_min_kbps = kLaneMinKbps;
  dsi->lane_max_kbps = kLaneMaxKbps;
  if (!lanes) return -EINVAL;
  // This is the PLL's output in kHz. A lane carries two bits per cycle, hence the 2: 54 MHz with
  // 24 bits on 4 lanes needs 54,000 * 24 / 8 = 162,000 kHz. Burst mode adds a fifth, which makes
  // 194,400.
  s64 target = s64{timings->pixelclock.typ / 1000} * bits_per_pixel(format) / (2 * lanes);
  if (dsi->device.mode_flags & MIPI_DSI_MODE_VIDEO_BURST) target = target * 12 / 10;
  if (target > dsi->lane_max_kbps) {
    dev_warn(dsi->device.dev, "Warning max phy mbps is used\n");
    target = dsi->lane_max_kbps;
  }
  if (target < dsi->lane_min_kbps) {
    dev_warn(dsi->device.dev, "Warning min phy mbps is used\n");
    target = dsi->lane_min_kbps;
  }
  int reference_khz = int(long(clk_get_rate(&dsi->pllref)) / 1000);
  // The rate reported is what the dividers really give, not the target. Two bits per cycle turn
  // 162,000 kHz into 162,000 / 500 = 324 Mbps. Without a usable reference clock the dividers are
  // zero and so is the rate, which txbyte_set_rate() then refuses.
  DsiPllDividers dividers = dsi_phy_141_pll_get_params(reference_khz, int(target));
  *lane_mbps = dsi->lane_mbps = dsi_pll_get_clkout_khz(reference_khz, dividers) / 500;
  return 0;
}

void dsi_phy_141_post_set_mode(void *priv_data, ulong mode_flags) {
  dsi_of(priv_data)->base.set(DsiWrapper::video_mode, mode_flags & MIPI_DSI_MODE_VIDEO);
}

int dsi_phy_141_get_timing(void *, uint lane_mbps, mipi_dsi_phy_timing *timing) {
  *timing = dphy_timing(lane_mbps);
  return 0;
}

// The host passes these a pointer to the bridge's mipi_dsi_device, whose `dev` leads dsi_of() back
// to the private data.
constexpr mipi_dsi_phy_ops dsi_vxa_phy_141_ops = {
    .init = dsi_phy_141_init,
    .get_lane_mbps = dsi_phy_141_get_lane_mbps,
    .post_set_mode = dsi_phy_141_post_set_mode,
    .get_timing = dsi_phy_141_get_timing,
};

// --- The bridge ---

int find_panel(udevice *dev, vexa_dsi_priv *dsi) {
  dsi->panel = video_bridge_find_panel(dev);
  if (int error = device_probe(dsi->panel)) {
    dev_err(dev, "No panel found %d\n", error);
    return error;
  }
  // Read only after the probe, since a panel's driver may fill in its lanes there, as simple_panel
  // does. Zero lanes mean that the panel isn't on a DSI link.
  auto *link = plat<mipi_dsi_panel_plat>(dsi->panel);
  if (!link || !link->lanes) {
    dev_err(dev, "%s is not a DSI panel\n", dsi->panel->name);
    return -EINVAL;
  }
  // From here on the panel can send commands. The pointer leads into this bridge's private data.
  link->device = &dsi->device;
  dsi->device.lanes = link->lanes;
  dsi->device.format = mipi_dsi_pixel_format(link->format);
  dsi->device.mode_flags = link->mode_flags;
  dsi->format = u32(link->format);
  return 0;
}

int vexa_dsi_attach(udevice *dev) {
  auto *dsi = priv<vexa_dsi_priv>(dev);
  if (int error = find_panel(dev, dsi)) return error;
  display_timing timings;
  if (int error = panel_find_display_timing(dsi->panel, &timings)) {
    dev_err(dev, "decode display timing error %d\n", error);
    return error;
  }
  if (int error = uclass_get_device(UCLASS_DSI_HOST, 0, &dsi->dsi_host)) {
    dev_err(dev, "No video dsi host detected %d\n", error);
    return error;
  }
  // Probe accepts three versions, but the PHY operations passed below are for 1.41, so the link
  // can't be started on the other two.
  if (dsi->hw_version != kVersion141) {
    dev_err(dev, "Hardware version not supported\n");
    return -EINVAL;
  }
  int error = dsi_host_init(dsi->dsi_host, &dsi->device, &timings, kMostLanes, &dsi_vxa_phy_141_ops);
  if (error) dev_err(dev, "failed to initialize mipi dsi host\n");
  return error;
}

int vexa_dsi_set_backlight(udevice *dev, int percent) {
  const auto *dsi = priv<vexa_dsi_priv>(dev);
  // The panel comes first, so that its set-up commands are sent before the host is enabled. Both
  // pointers were set by attach, which must have succeeded.
  if (int error = panel_enable_backlight(dsi->panel)) {
    dev_err(dev, "panel %s enable backlight error %d\n", dsi->panel->name, error);
    return error;
  }
  int error = dsi_host_enable(dsi->dsi_host);
  if (error) dev_err(dev, "failed to enable mipi dsi host\n");
  return error;
}

// --- Start and end ---

int vexa_dsi_bind(udevice *dev) {
  // The name picks the clock driver. It is bound as a child of this device because it finds the
  // registers through its parent, and dsi_phy_141_init() looks it up by the name "txbyteclk".
  const char *clock = dev_get_driver_data(dev) == kVexor25Dsi ? "txbyteclk" : "ck_dsi_phy";
  udevice *child;
  if (int error = device_bind_driver_to_node(dev, clock, clock, dev_ofnode(dev), &child)) return error;
  if (int error = device_bind_driver_to_node(dev, "dw_mipi_dsi", "dsihost", dev_ofnode(dev), &child)) return error;
  int failed = 0;
  bool early = !(gd->flags & GD_FLG_RELOC);
  for (ofnode node : ofnode_subnodes(dev_ofnode(dev))) {
    if (!ofnode_is_enabled(node)) continue;
    int error = lists_bind_fdt(dev, node, nullptr, nullptr, early);
    // One subnode that fails doesn't stop the others or the bridge. It only leads to the warning
    // below.
    if (error) failed = error;
  }
  if (failed) dev_warn(dev, "Some drivers failed to bind\n");
  return 0;
}

int power_on_all(udevice *dev, vexa_dsi_priv *dsi) {
  if (dev_get_driver_data(dev) != kVexor25Dsi)
    return video_bridge_power_on(dev, "phy-dsi-supply", &dsi->vdd_reg, "phy dsi");
  // If the second supply fails, the first is still on. Probe then calls power_off_all() to switch
  // it off.
  if (video_bridge_power_on(dev, "vdd-supply", &dsi->vdd_reg, "phy dsi")) return -ENODEV;
  return video_bridge_power_on(dev, "vdda18-supply", &dsi->vdda18_reg, "vdda18");
}

void power_off_all(const vexa_dsi_priv *dsi) {
  // Switches off in the reverse order. A null pointer is a supply that this SoC doesn't have or
  // that wasn't obtained.
  if (dsi->vdda18_reg) regulator_set_enable_if_allowed(dsi->vdda18_reg, false);
  if (dsi->vdd_reg) regulator_set_enable_if_allowed(dsi->vdd_reg, false);
}

int check_version(udevice *dev, vexa_dsi_priv *dsi) {
  u32 version = dsi->base.read(DsiWrapper::version);
  // Revisions that differ only in the low byte count as the same version: 0x31343132 becomes
  // 0x31343100.
  dsi->hw_version = version & ~0xffu;
  if (dsi->hw_version == kVersion130 || dsi->hw_version == kVersion131 || dsi->hw_version == kVersion141) return 0;
  dev_err(dev, "DSI version 0x%x not supported\n", version);
  // Removes the clock and host that bind created, so that nothing finds them without a working
  // bridge.
  device_chld_remove(dev, nullptr, DM_REMOVE_NORMAL);
  device_chld_unbind(dev, nullptr);
  return -ENODEV;
}

int start_block(udevice *dev, vexa_dsi_priv *dsi) {
  if (int error = clk_get_by_name(dev, "ref", &dsi->pllref)) {
    dev_err(dev, "pll reference clock get error %d\n", error);
    return error;
  }
  reset_ctl reset;
  if (int error = reset_get_by_index(dev, 0, &reset)) {
    dev_err(dev, "missing dsi hardware reset\n");
    return error;
  }
  // The block must be out of reset, with its bus clock running, before its version register is
  // read.
  if (int error = reset_deassert(&reset)) return error;
  return check_version(dev, dsi);
}

int start_clocked(udevice *dev, vexa_dsi_priv *dsi) {
  clk bus;
  if (int error = clk_get_by_name(dev, "pclk", &bus)) {
    dev_err(dev, "peripheral clock get error %d\n", error);
    return error;
  }
  if (int error = clk_enable(&bus)) {
    dev_err(dev, "peripheral clock enable error %d\n", error);
    return error;
  }
  int error = start_block(dev, dsi);
  // The bus clock stays on after success. On failure it is switched off here, before probe cuts
  // the power.
  if (error) clk_disable(&bus);
  return error;
}

int vexa_dsi_probe(udevice *dev) {
  auto *dsi = priv<vexa_dsi_priv>(dev);
  dsi->device.dev = dev;
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) {
    dev_err(dev, "dsi dt register address error\n");
    return -EINVAL;
  }
  dsi->base = Mmio{address};
  int error = power_on_all(dev, dsi);
  if (!error) error = start_clocked(dev, dsi);
  // Also reached when only some of the supplies were switched on.
  if (error) power_off_all(dsi);
  return error;
}

constexpr video_bridge_ops vexa_dsi_ops = {.attach = vexa_dsi_attach, .set_backlight = vexa_dsi_set_backlight};
constexpr udevice_id vexa_dsi_ids[] = {{"zq,vexa-dsi", kVexaDsi}, {"zq,vexor25-dsi", kVexor25Dsi}, {}};

}  // namespace

u32 dsi_colour_coding(u32 format) {
  switch (format) {
    case MIPI_DSI_FMT_RGB888: return 5;
    case MIPI_DSI_FMT_RGB666: return 4;
    case MIPI_DSI_FMT_RGB666_PACKED: return 3;
    case MIPI_DSI_FMT_RGB565: return 0;
  }
  log_err(UCLASS_VIDEO_BRIDGE, "MIPI color invalid, so we use rgb888\n");
  // The same code as RGB888, so the picture goes on with 24 bits per pixel.
  return 5;
}

DRIVER(vexa_dsi) = {
    .name = "vexa-display-dsi",
    .id = UCLASS_VIDEO_BRIDGE,
    .of_match = vexa_dsi_ids,
    .bind = vexa_dsi_bind,
    .probe = vexa_dsi_probe,
    .priv_auto = sizeof(vexa_dsi_priv),
    .ops = &vexa_dsi_ops,
};

}  // namespace tarn
