// A DWC3 controller is embedded in a wrapper that belongs to the SoC: clocks, resets, and a few bits that differ
// between vendors.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/gpio/gpio.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/reset/reset.h"
#include "drivers/usb/dwc3/dwc3.h"

namespace tarn {

// The wrapper's platform data.
struct dwc3_glue_data {
  clk_bulk clks;
  reset_ctl_bulk resets;
  ulong regs;
  fdt_size_t size;
};

// Vendor-specific operations; any of them may be null.
struct dwc3_glue_ops {
  // Finds the node to which the controller is bound, if that isn't a subnode of the wrapper's node.
  int (*glue_get_ctrl_dev)(udevice *wrapper, ofnode *node);
  void (*glue_configure)(udevice *wrapper, int index, usb_dr_mode mode);
};
void dwc3_vexa_glue_configure(udevice *wrapper, int index, usb_dr_mode mode);
void dwc3_ti_glue_configure(udevice *wrapper, int index, usb_dr_mode mode);
void dwc3_imx8mp_glue_configure(udevice *wrapper, int index, usb_dr_mode mode);
[[nodiscard]] int dwc3_rk_glue_get_ctrl_dev(udevice *wrapper, ofnode *node);

struct dwc3_generic_plat {
  fdt_addr_t base;
  usb_device_speed maximum_speed;
  usb_dr_mode dr_mode;
};

struct dwc3_generic_priv {
  dwc3 dwc;
  phy_bulk phys;
  gpio_desc *ulpi_reset;  // null except on one SoC family
};

// The controller inside a wrapper, for the drivers of both roles. The role is read from the controller's node, or else
// from the wrapper's.
usb_dr_mode dwc3_dr_mode(const udevice *dev);
[[nodiscard]] int dwc3_generic_of_to_plat(udevice *dev);
[[nodiscard]] int dwc3_generic_probe(udevice *dev, dwc3_generic_priv *priv);
void dwc3_generic_remove(udevice *dev, dwc3_generic_priv *priv);

[[nodiscard]] int dwc3_setup_phy(udevice *dev, phy_bulk *phys, usb_dr_mode role);
int dwc3_shutdown_phy(udevice *dev, phy_bulk *phys);

}  // namespace tarn
