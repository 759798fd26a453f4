// What a host controller needs from the rest of the SoC before its first register access.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/reset/reset.h"

namespace tarn {

struct usb_host_supplies {
  clk_bulk clocks;
  reset_ctl_bulk resets;
  struct phy phy;
  udevice *vbus_supply;  // power for the devices on the bus, or null
};

// Turns on everything that a controller needs, and calls `start` with its register address. If that fails, everything
// is turned off again.
[[nodiscard]] int usb_host_start(udevice *dev, usb_host_supplies *supplies, int (*start)(udevice *dev, ulong base));
// Turns everything off. Prints errors and continues.
void usb_host_power_down(udevice *dev, usb_host_supplies *supplies);

// Clocks and resets only; either may be missing. Call usb_host_put_to_sleep() even if usb_host_wake() has failed.
[[nodiscard]] int usb_host_wake(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets);
void usb_host_put_to_sleep(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets);

}  // namespace tarn
