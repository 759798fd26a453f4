// The controller itself, inside its wrapper: what both roles share, and the driver for the device role.
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "dwc3_glue.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The wrapper's probe fills this data. The driver model probes a parent before its child, so it is
// ready when the controller is probed.
dwc3_glue_data *wrapper_data(const udevice *dev) { return plat<dwc3_glue_data>(dev->parent); }

// Nodes with these names have no registers of their own: the controller's are listed in the wrapper's node.
bool shares_registers(const udevice *dev) { return !strncmp(dev->name, "port", 4) || !strncmp(dev->name, "hub", 3); }

// The position of a name in "clock-names" is also the clock's index in the bulk. The wrapper's
// node is searched first, as its clocks are preferred when they are taken. The result points into
// the wrapper's array, so it must not be used after the wrapper has released its clocks.
clk *find_reference_clock(const udevice *dev) {
  const clk_bulk &clocks = wrapper_data(dev)->clks;
  for (const udevice *owner : std::initializer_list<const udevice *>{dev->parent, dev}) {
    for (const char *name : {"ref", "ref_clk"}) {
      int index = dev_read_stringlist_search(owner, "clock-names", name);
      // The names may come from a node other than the one whose clocks were taken, so the index is
      // checked against the array.
      if (index >= 0 && uint(index) < clocks.count) return &clocks.clks[index];
    }
  }
  return nullptr;
}

// On one SoC family, a GPIO resets the PHY.
void pulse_phy_reset(udevice *dev, dwc3_generic_priv *priv) {
  if (!device_is_compatible(dev->parent, "xlnx,zynqmp-dwc3")) return;
  priv->ulpi_reset = devm_gpiod_get_index_optional(dev->parent, "reset", 0, GDF_OUT);
  // The GPIO is optional: an error is treated like a missing one, and the pointer is null in both
  // cases.
  if (is_error(priv->ulpi_reset)) priv->ulpi_reset = nullptr;
  if (!priv->ulpi_reset) return;
  // Reset is held for 5 ms, and the PHY then gets another 5 ms to start.
  for (int level : {1, 0}) {
    dm_gpio_set_value(priv->ulpi_reset, level);
    mdelay(5);
  }
}

int setup_phys_out_of_reset(udevice *dev, dwc3_generic_priv *priv) {
  // On this SoC, the controller stays in reset while its PHYs are set up.
  bool held = device_is_compatible(dev->parent, "rockchip,rk3399-dwc3");
  if (held) {
    (void)reset_assert_bulk(&wrapper_data(dev)->resets);  // not fatal: the PHY is then used without a reset
    udelay(1);
  }
  int error = dwc3_setup_phy(dev, &priv->phys, priv->dwc.dr_mode);
  // Missing PHY support is no error, and the controller is then used without PHYs.
  if (error == -ENOTSUPP) error = 0;
  // The reset is lifted even if the PHYs failed, and the error of the PHYs is the one returned.
  int held_back = held ? reset_deassert_bulk(&wrapper_data(dev)->resets) : 0;
  return error ? error : held_back;
}

int dwc3_generic_peripheral_probe(udevice *dev) { return dwc3_generic_probe(dev, priv<dwc3_generic_priv>(dev)); }
int dwc3_generic_peripheral_remove(udevice *dev) {
  dwc3_generic_remove(dev, priv<dwc3_generic_priv>(dev));
  return 0;
}

}  // namespace

int dwc3_generic_of_to_plat(udevice *dev) {
  auto *settings = plat<dwc3_generic_plat>(dev);
  // The register address is taken from the wrapper's node if the controller's own node lists none.
  settings->base = dev_read_addr(shares_registers(dev) ? dev->parent : dev);
  settings->maximum_speed = usb_get_maximum_speed(dev_ofnode(dev));
  if (!settings->maximum_speed) {
    dev_info(dev, "No USB maximum speed specified. Using super speed\n");
    settings->maximum_speed = USB_SPEED_SUPER;
  }
  settings->dr_mode = dwc3_dr_mode(dev);
  if (settings->dr_mode) return 0;
  dev_err(dev, "Invalid usb mode setup\n");
  return -ENODEV;
}

// The settings must be complete and the PHYs running before dwc3_init starts the controller. If
// that fails, the PHYs are shut down here, since a failed probe isn't followed by remove.
int dwc3_generic_probe(udevice *dev, dwc3_generic_priv *priv) {
  const auto *settings = plat<dwc3_generic_plat>(dev);
  dwc3 &dwc = priv->dwc;
  dwc.dev = dev;
  dwc.regs = Mmio{settings->base};
  dwc.maximum_speed = settings->maximum_speed;
  dwc.dr_mode = settings->dr_mode;
  dwc3_of_parse(&dwc);
  dwc.ref_clk = find_reference_clock(dev);
  if (int error = setup_phys_out_of_reset(dev, priv)) return error;
  pulse_phy_reset(dev, priv);
  int error = dwc3_init(&dwc);
  if (error) dwc3_shutdown_phy(dev, &priv->phys);
  return error;
}

void dwc3_generic_remove(udevice *dev, dwc3_generic_priv *priv) {
  if (priv->ulpi_reset) dm_gpio_free(dev->parent, priv->ulpi_reset);
  // The controller is shut down while its PHYs are still powered.
  dwc3_remove(&priv->dwc);
  dwc3_shutdown_phy(dev, &priv->phys);
}

// On success, the array in phys belongs to the caller, who gives it back with dwc3_shutdown_phy.
// On failure, it is freed here and phys is left empty.
int dwc3_setup_phy(udevice *dev, phy_bulk *phys, usb_dr_mode role) {
  ScopeExit free_phys{[=] {
    free(phys->phys);
    *phys = {};
  }};
  if (int error = generic_phy_get_bulk(dev, phys)) return error;
  if (int error = generic_phy_init_bulk(phys)) return error;
  // The role comes first, because only a host supplies the bus.
  int error = generic_phy_set_mode_bulk(phys, role == USB_DR_MODE_HOST ? PHY_MODE_USB_HOST : PHY_MODE_USB_DEVICE, role);
  if (!error) error = generic_phy_power_on_bulk(phys);
  // The PHYs are initialised by now, so a failure to set the mode or to switch on the power has to
  // undo that. The guard then frees the array.
  if (error) generic_phy_exit_bulk(phys);
  else free_phys.dismiss();
  return error;
}

int dwc3_shutdown_phy(udevice *, phy_bulk *phys) {
  int result = generic_phy_power_off_bulk(phys) | generic_phy_exit_bulk(phys);
  // The structure is emptied along with the array, so no pointer to freed memory stays behind.
  free(phys->phys);
  *phys = {};
  return result;
}

// The controller is polled: its events are handled when this is called.
int dm_usb_gadget_handle_interrupts(udevice *dev) {
  dwc3_gadget_qtarn_handle_interrupt(&priv<dwc3_generic_priv>(dev)->dwc);
  return 0;
}

DRIVER(dwc3_generic_peripheral) = {
    .name = "dwc3-generic-peripheral",
    .id = UCLASS_USB_GADGET_GENERIC,
    .probe = dwc3_generic_peripheral_probe,
    .remove = dwc3_generic_peripheral_remove,
    .of_to_plat = dwc3_generic_of_to_plat,
    .priv_auto = sizeof(dwc3_generic_priv),
    .plat_auto = sizeof(dwc3_generic_plat),
    .flags = DRVF_ACTIVE_DMA,  // a script from the host may start an OS while the gadget is running
};

}  // namespace tarn
