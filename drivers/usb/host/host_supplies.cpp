// See host_supplies.h.
#include "host_supplies.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Switches on clocks, resets, bus power and PHY in this order before a host controller starts, and
// switches them off in reverse. power_up() stops at the first error and leaves what it has
// obtained in usb_host_supplies, so usb_host_power_down() also copes with a partly filled record.
// Clocks and resets that a board does not have, as told by absent(), are no error.
bool absent(int err) { return err == -ENOENT || err == -ENOSYS || err == -ENOTSUPP; }

int start_clocks(udevice *dev, clk_bulk *clocks) {
  int err = clk_get_bulk(dev, clocks);
  if (err && !absent(err)) {
    dev_err(dev, "Failed to get clocks (ret=%d)\n", err);
    return err;
  }
  err = clk_enable_bulk(clocks);
  if (!err) return 0;
  dev_err(dev, "Failed to enable clocks (err=%d)\n", err);
  // The record has to be emptied here, or usb_host_put_to_sleep() would release clocks that were
  // never enabled.
  free(clocks->clks);  // none of them is enabled
  *clocks = {};
  return err;
}

int leave_reset(udevice *dev, reset_ctl_bulk *resets) {
  int err = reset_get_bulk(dev, resets);
  if (err && !absent(err)) {
    dev_err(dev, "Failed to get resets (err=%d)\n", err);
    return err;
  }
  // After a failure the resets stay in the record, and usb_host_put_to_sleep() releases them.
  err = reset_deassert_bulk(resets);
  if (err) dev_err(dev, "Failed to get deassert resets (err=%d)\n", err);
  return err;
}

int power_bus(udevice *dev, udevice **supplyp) {
  udevice *supply;
  int err = device_get_supply_regulator(dev, "vbus-supply", &supply);
  // A board without a switchable supply is fine: the pointer stays null, and the power-down skips
  // it. The pointer is also only stored once the supply is on.
  if (err) return err == -ENOENT ? 0 : err;
  err = regulator_set_enable_if_allowed(supply, true);
  if (err) dev_err(dev, "Error enabling VBUS supply (ret=%d)\n", err);
  else *supplyp = supply;
  return err;
}

int power_up(udevice *dev, usb_host_supplies *supplies) {
  if (int err = usb_host_wake(dev, &supplies->clocks, &supplies->resets)) return err;
  if (int err = power_bus(dev, &supplies->vbus_supply)) return err;
  if (int err = generic_setup_phy(dev, &supplies->phy, 0)) {
    // Leaves no half-initialized PHY for the shutdown. If only setting the mode fails, the PHY
    // stays in the record and is shut down.
    supplies->phy = {};
    return err;
  }
  return generic_phy_set_mode(&supplies->phy, PHY_MODE_USB_HOST, 0);
}

}  // namespace

int usb_host_wake(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets) {
  int err = start_clocks(dev, clocks);
  return err ? err : leave_reset(dev, resets);
}

void usb_host_put_to_sleep(udevice *dev, clk_bulk *clocks, reset_ctl_bulk *resets) {
  if (int err = reset_release_all(resets->resets, int(resets->count)))
    dev_err(dev, "failed to release resets (ret=%d)\n", err);
  if (int err = clk_release_all(clocks->clks, int(clocks->count)))
    dev_err(dev, "failed to release clocks (ret=%d)\n", err);
  free(resets->resets);
  free(clocks->clks);
  *resets = {};
  *clocks = {};
}

int usb_host_start(udevice *dev, usb_host_supplies *supplies, int (*start)(udevice *dev, ulong base)) {
  *supplies = {};
  int err = power_up(dev, supplies);
  // Rejecting a missing address is left to `start`, as ohci_register() does.
  if (!err) err = start(dev, dev_read_addr(dev));
  if (err) usb_host_power_down(dev, supplies);
  return err;
}

void usb_host_power_down(udevice *dev, usb_host_supplies *supplies) {
  if (int err = generic_shutdown_phy(&supplies->phy)) dev_err(dev, "failed to shutdown usb phy (ret=%d)\n", err);
  if (supplies->vbus_supply)
    if (int err = regulator_set_enable_if_allowed(supplies->vbus_supply, false))
      dev_err(dev, "failed to disable VBUS supply (ret=%d)\n", err);
  usb_host_put_to_sleep(dev, &supplies->clocks, &supplies->resets);
  *supplies = {};
}

}  // namespace tarn
