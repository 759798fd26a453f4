// The SoC's DSI block: a host controller, its PHY, and the PLL that clocks the lanes, which is a separate clock device.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/video/dsi/mipi_dsi.h"
#include "lib/mmio.h"

namespace tarn {

struct vexa_dsi_priv {
  mipi_dsi_device device;
  Mmio base;
  udevice *panel;
  clk pllref;
  u32 hw_version;  // without its low byte
  int lane_min_kbps, lane_max_kbps;
  udevice *vdd_reg, *vdda18_reg;
  udevice *dsi_host;
  uint lane_mbps;
  u32 format;
};

// Registers of the wrapper, from 0x400 on, and some of the host controller's, which are below that.
struct DsiWrapper {
  static constexpr Reg32 version{0x000}, phy_reset{0x0a0}, phy_status{0x0b0}, phy_test{0x0b4}, config{0x400},
      control{0x404}, status{0x40c}, unit_interval{0x418}, pll1{0x430}, pll2{0x434}, pll3{0x438}, phy_control{0x43c};
  static constexpr Bit pll_locked{phy_status, 2}, test_clear{phy_test, 0};
  static constexpr Bit command_mode_only{config, 0};
  static constexpr Field colour{config, 3, 1};
  static constexpr Bit video_mode{control, 3};
  static constexpr Field phy_mode{phy_control, 1, 0};
  static constexpr Bit byte_clock_on{phy_control, 8}, pll_update{phy_control, 16}, phy_restart{phy_control, 24};
};

// Sets a bit for a millisecond, and then gives the PHY another millisecond to react.
void dsi_pulse(const Mmio &regs, const Bit<u32> &bit);

// The PLL's dividers. dsi_pll_get_clkout_khz() returns the output frequency that they give, and
// dsi_phy_141_pll_get_params() the dividers that come closest to a wanted frequency.
struct DsiPllDividers {
  int idf, ndiv, odf;
};
int dsi_pll_get_clkout_khz(int clkin_khz, const DsiPllDividers &dividers);
DsiPllDividers dsi_phy_141_pll_get_params(int clkin_khz, int clkout_khz);

u32 dsi_colour_coding(u32 format);

}  // namespace tarn
