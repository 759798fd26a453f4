// DWC3 controllers as hosts: their xHCI registers come first, followed by their own. One driver is bound through the
// device tree, the other by the driver of the SoC's wrapper.
#include "common/console/log.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/usb/dwc3/dwc3_glue.h"
#include "drivers/usb/dwc3/dwc3_registers.h"
#include "drivers/usb/usb_properties.h"
#include "host_supplies.h"
#include "lib/error_codes.h"
#include "xhci.h"

namespace tarn {
namespace {

using Global = Dwc3Global;

// --- Without a wrapper ---

struct xhci_dwc3_plat {
  // What start() has acquired and power_down() gives back. The probe clears it first, because
  // power_down() also runs when start() failed before it acquired anything.
  clk_bulk clks;
  phy_bulk phys;
  reset_ctl_bulk resets;
};

// The core stays in reset while both PHYs are reset, and is released last, so that it starts only
// after the PHYs had 100 ms to settle.
void reset_core(Mmio regs) {
  regs.set(Global::core_reset, true);
  regs.set(Global::usb3_reset, true);
  regs.set(Global::usb2_reset, true);
  mdelay(100);
  regs.set(Global::usb3_reset, false);
  regs.set(Global::usb2_reset, false);
  mdelay(100);
  regs.set(Global::core_reset, false);
}

void dwc3_core_set_up(Mmio regs) {
  constexpr u32 kDwc31Id = 0x3331;
  u32 id = regs.read(Global::id);
  // The upper half of the register tells the kind of core, the lower half its release. For another
  // kind, no register is changed here.
  if (id >> 16 != kDwc3Id && id >> 16 != kDwc31Id) {
    printf("this is not a DesignWare USB3 DRD Core\n");
    return;
  }
  reset_core(regs);
  regs.set(Global::scale_down, 0);
  regs.set(Global::no_scrambling, false);
  if (regs.get(Dwc3Parameters::power_optimisation) == Dwc3Parameters::kClockGating)
    regs.set(Global::no_clock_gating, false);
  if (id < kRelease190a) regs.set(Global::u2_reset_ecn, true);
}

void set_phy_options(const udevice *dev, Mmio regs) {
  if (usb_get_phy_mode(dev_ofnode(dev)) == USBPHY_INTERFACE_MODE_UTMIW) {
    regs.set(Global::usb2_16_bit, true);
    regs.set(Global::usb2_turnaround, 5);
  }
  if (dev_read_bool(dev, "snps,dis_enblslpm-quirk")) regs.set(Global::usb2_sleep, false);
  if (dev_read_bool(dev, "snps,dis-u2-freeclk-exists-quirk")) regs.set(Global::usb2_free_clock, false);
  if (dev_read_bool(dev, "snps,dis_u2_susphy_quirk")) regs.set(Global::usb2_suspend, false);
}

// An OTG port with a role switch takes the switch's default role, if the device tree has one.
// Without any role the port is a host. A port that remains OTG is not a host for start(), which
// then returns -ENODEV.
usb_dr_mode find_role(const udevice *dev) {
  usb_dr_mode mode = usb_get_dr_mode(dev_ofnode(dev));
  if (mode == USB_DR_MODE_OTG && dev_read_bool(dev, "usb-role-switch"))
    if (usb_dr_mode by_default = usb_get_role_switch_default_mode(dev_ofnode(dev))) mode = by_default;
  return mode == USB_DR_MODE_UNKNOWN ? USB_DR_MODE_HOST : mode;
}

// The clocks must run and the resets be released before the first register access. The port
// direction is set after the core's reset and before xhci_register() begins to use the controller.
// On an error, everything acquired so far is left for the caller to give back.
int start(udevice *dev, xhci_dwc3_plat *settings) {
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  if (find_role(dev) != USB_DR_MODE_HOST) return -ENODEV;
  if (int err = usb_host_wake(dev, &settings->clks, &settings->resets)) return err;
  // -ENOTSUPP doesn't stop the start, so a board without PHY support still gets its controller.
  if (int err = dwc3_setup_phy(dev, &settings->phys, USB_DR_MODE_HOST); err && err != -ENOTSUPP) return err;
  Mmio regs{base};
  dwc3_core_set_up(regs);
  set_phy_options(dev, regs);
  regs.set(Global::port_direction, USB_DR_MODE_HOST);
  return xhci_register(dev, base);
}

// Goes in the opposite order of start(): the PHYs are shut down while the clocks still run.
void power_down(udevice *dev, xhci_dwc3_plat *settings) {
  dwc3_shutdown_phy(dev, &settings->phys);
  usb_host_put_to_sleep(dev, &settings->clks, &settings->resets);
}

int xhci_dwc3_probe(udevice *dev) {
  auto *settings = plat<xhci_dwc3_plat>(dev);
  *settings = {};
  int err = start(dev, settings);
  if (err) power_down(dev, settings);
  return err;
}

int xhci_dwc3_remove(udevice *dev) {
  (void)xhci_deregister(dev);  // errors don't matter: without a clock it can't transfer anything
  power_down(dev, plat<xhci_dwc3_plat>(dev));
  return 0;
}

constexpr udevice_id xhci_dwc3_ids[] = {{"snps,dwc3"}, {}};

// --- In a wrapper ---

struct dwc3_generic_host_priv {
  // Must remain the first member: functions such as xhci_alloc_device() take the device's private
  // data as an xhci_ctrl, whichever of the two drivers it belongs to.
  xhci_ctrl xhci;
  dwc3_generic_priv dwc3;
};

// The wrapper must be up before xhci_register() accesses the controller behind it, and is taken
// down again if that fails.
int dwc3_generic_host_probe(udevice *dev) {
  auto *host = priv<dwc3_generic_host_priv>(dev);
  if (int err = dwc3_generic_probe(dev, &host->dwc3)) return err;
  int err = xhci_register(dev, plat<dwc3_generic_plat>(dev)->base);
  if (err) dwc3_generic_remove(dev, &host->dwc3);
  return err;
}

int dwc3_generic_host_remove(udevice *dev) {
  if (int err = xhci_deregister(dev)) return err;  // the controller may still run: the wrapper keeps its clock on
  dwc3_generic_remove(dev, &priv<dwc3_generic_host_priv>(dev)->dwc3);
  return 0;
}

}  // namespace

DRIVER(xhci_dwc3) = {
    .name = "xhci-dwc3",
    .id = UCLASS_USB,
    .of_match = xhci_dwc3_ids,
    .probe = xhci_dwc3_probe,
    .remove = xhci_dwc3_remove,
    .priv_auto = sizeof(xhci_ctrl),
    .plat_auto = sizeof(xhci_dwc3_plat),
    .ops = &xhci_usb_ops,
    .flags = DRVF_DMA_PRIV,
};

// Has no of_match, since the wrapper's driver binds it. The private data is larger than for
// xhci_dwc3, because it also holds the wrapper's state.
DRIVER(dwc3_generic_host) = {
    .name = "dwc3-generic-host",
    .id = UCLASS_USB,
    .probe = dwc3_generic_host_probe,
    .remove = dwc3_generic_host_remove,
    .of_to_plat = dwc3_generic_of_to_plat,
    .priv_auto = sizeof(dwc3_generic_host_priv),
    .plat_auto = sizeof(dwc3_generic_plat),
    .ops = &xhci_usb_ops,
    .flags = DRVF_DMA_PRIV,
};

}  // namespace tarn
