// Controllers that send the display's pixels and commands over a MIPI DSI bus. Their PHYs differ between SoCs, so the
// SoC's driver provides the PHY operations.
#pragma once

#include "lib/types.h"

namespace tarn {

struct display_timing;
struct mipi_dsi_device;
struct udevice;

// The time for switching the lanes between low-power (lp) and high-speed (hs) mode, in byte-clock cycles.
struct mipi_dsi_phy_timing {
  u16 data_hs2lp, data_lp2hs, clk_hs2lp, clk_lp2hs;
};

// `priv` is the panel's mipi_dsi_device. init and get_lane_mbps are required, the others may be null.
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

// After dsi_host_init(), commands can be sent. dsi_host_enable() starts the video.
[[nodiscard]] int dsi_host_init(udevice *dev, mipi_dsi_device *device, display_timing *timings, uint max_data_lanes,
                                const mipi_dsi_phy_ops *phy_ops);
[[nodiscard]] int dsi_host_enable(udevice *dev);

}  // namespace tarn
