// Registers of the DesignWare MIPI DSI host controller.
#pragma once

#include "lib/mmio.h"

namespace tarn {
namespace {

struct DsiHost {
  static constexpr Reg32 version{0x00}, power{0x04}, clock{0x08}, channel{0x0c}, colour{0x10}, polarity{0x14},
      low_power_commands{0x18}, packets{0x2c}, mode{0x34}, video_mode{0x38}, packet_size{0x3c}, hsync_time{0x48},
      hback_time{0x4c}, line_time{0x50}, vsync_lines{0x54}, vback_lines{0x58}, vfront_lines{0x5c}, vactive_lines{0x60},
      command_mode{0x68}, header{0x6c}, payload{0x70}, status{0x74}, timeouts{0x78}, turn_around_timeout{0x8c},
      clock_lane{0x94}, clock_lane_timing{0x98}, data_lane_timing{0x9c}, phy_reset{0xa0}, phy_interface{0xa4},
      phy_status{0xb0}, phy_test{0xb4}, interrupt_mask0{0xc4}, interrupt_mask1{0xc8}, phy_read_time{0xf4};

  static constexpr Field timeout_divider{clock, 15, 8}, escape_divider{clock, 7, 0};
  static constexpr Bit hsync_low{polarity, 2}, vsync_low{polarity, 1};
  static constexpr Bit commands_empty{status, 0}, commands_full{status, 1}, payload_empty{status, 2},
      payload_full{status, 3}, received_empty{status, 4}, reading{status, 6};
  static constexpr Bit pll_locked{phy_status, 0}, clock_lane_stopped{phy_status, 2};

  static constexpr u32 kVideoMode = 0, kCommandMode = 1;                    // for `mode`
  static constexpr u32 kLowPowerBlanking = 0x3f00;                          // for `video_mode`
  static constexpr u32 kSyncPulses = 0, kSyncEvents = 1, kBurst = 2;        // for `video_mode`
  static constexpr u32 kAllCommandsLowPower = 0x10f7f00, kAskAck = 1 << 1;  // for `command_mode`
};

}  // namespace
}  // namespace tarn
