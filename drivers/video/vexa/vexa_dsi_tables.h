// Settings of the SoC's D-PHY for each lane rate.
#pragma once

#include "drivers/video/dsi/dsi_host.h"
#include "lib/types.h"

namespace tarn {

// The settings of the PLL for lane rates below `data_rate` (Mbit/s).
struct dphy_pll_parameter_map {
  u16 data_rate;
  u8 hs_freq;  // the PHY's code for this range
  u8 odf;      // the output is divided by 2^(odf & 3)
  u8 vco, prop;
};

// Both return the last row's settings for rates beyond the table.
const dphy_pll_parameter_map &dphy_pll_parameters(uint lane_mbps);
mipi_dsi_phy_timing dphy_timing(uint lane_mbps);

}  // namespace tarn
