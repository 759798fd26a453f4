// Controllers that send the display's pixels and commands over a MIPI DSI bus. The SoC's PHY below them differs: its
// driver brings the operations for it.
#pragma once

#include "lib/types.h"

namespace tarn {

struct display_timing;
struct mipi_dsi_device;
struct udevice;

// Changes between the lanes' low-power and high-speed modes, in byte-clock cycles.
struct mipi_dsi_phy_timing {
  u16 data_hs2lp, data_lp2hs, clk_hs2lp, clk_lp2hs;
};

// Called with the panel's record. init and get_lane_mbps are needed, the others may be absent.
struct mipi_dsi_phy_ops {
  int (*init)(void *priv);
  int (*get_lane_mbps)(void *priv, display_timing *timings, u32 lanes, u32 format, uint *lane_mbps);
  void (*post_set_mode)(void *priv, ulong mode_flags);
  int (*get_timing)(void *priv, uint lane_mbps, mipi_dsi_phy_timing *timing);
  int (*get_esc_clk_rate)(void *priv, uint *esc_clk_rate);  // in MHz
};

struct dsi_host_ops {
  int (*init)(udevice *dev, mipi_dsi_device *device, display_timing *timings, uint max_data_lanes,
              const mipi_dsi_phy_ops *phy_ops);
  int (*enable)(udevice *dev);
  int (*disable)(udevice *dev);
};

// After init commands can be sent; enable starts the video.
[[nodiscard]] int dsi_host_init(udevice *dev, mipi_dsi_device *device, display_timing *timings, uint max_data_lanes,
                                const mipi_dsi_phy_ops *phy_ops);
[[nodiscard]] int dsi_host_enable(udevice *dev);

}  // namespace tarn
