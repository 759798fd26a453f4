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
  udevice *vbus_supply;  // power for the devices on the bus, or none
};

// Starts a controller with all that it needs. After a failure everything is off again.
[[nodiscard]] int usb_host_start(udevice *dev, usb_host_supplies *supplies, int (*start)(udevice *dev, ulong base));
// Turns off all that it can, and says what it can't.
void usb_host_power_down(udevice *dev, usb_host_supplies *supplies);

// Clocks and resets alone; either may be missing. After a failure, too, they are to be put to sleep.
[[nodiscard]] int usb_host_wake(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets);
void usb_host_put_to_sleep(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets);

}  // namespace tarn
