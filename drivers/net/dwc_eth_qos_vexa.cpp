// The SoC-specific part of the Ethernet controller's driver: clocks, interface mode, and the PHY's supply.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/core/syscon.h"
#include "drivers/power/regulator/regulator.h"
#include "dwc_eth_qos.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Obtains and controls what the Ethernet controller needs from the SoC: the interface mode in a
// system register, the clocks, and the regulator of the PHY. eqos_probe_resources_vexa() selects
// the mode and fills the clock handles in eqos_priv, which eqos_start_clks_vexa() then enables;
// removal stops them before it frees them. The PHY's supply is looked up while probing, but
// switched on only at a start.
int board_interface_eth_init(udevice *dev, phy_interface_t interface_type, ulong rate) {
  // Values of the register field that selects the interface type and whether its clock is external.
  constexpr u32 kMii = 0x00, kRmii = 0x40, kRmiiExternalClock = 0x41, kRgmii = 0x10, kRgmiiExternalClock = 0x12;
  bool external_clock = dev_read_bool(dev, "zq,ext-phyclk") || dev_read_bool(dev, "zq,eth-clk-sel") ||
                        dev_read_bool(dev, "zq,eth-ref-clk-sel");

  regmap *map = syscon_regmap_lookup_by_phandle(dev, "zq,syscon");
  if (is_error(map)) return -ENODEV;
  u32 cells[3];  // phandle, register, mask
  if (int error = dev_read_u32_array(dev, "zq,syscon", cells, 3)) {
    log_err(LOGC_BOARD, "%s: Need to specify Offset and Mask of syscon register\n", __func__);
    return error;
  }

  u32 value;
  switch (interface_type) {
    case PHY_INTERFACE_MODE_MII: value = kMii; break;
    // The external clock is selected only if the device tree asks for it and "eth-ck" runs at
    // exactly the rate of the interface: 50 MHz for RMII, 125 MHz for RGMII. A missing clock
    // counts as rate 0 and so selects the plain mode.
    case PHY_INTERFACE_MODE_RMII: value = external_clock && rate == 50000000 ? kRmiiExternalClock : kRmii; break;
    case PHY_INTERFACE_MODE_RGMII:
    case PHY_INTERFACE_MODE_RGMII_ID:
    case PHY_INTERFACE_MODE_RGMII_RXID:
    case PHY_INTERFACE_MODE_RGMII_TXID:
      value = external_clock && rate == 125000000 ? kRgmiiExternalClock : kRgmii;
      break;
    default: return -EINVAL;
  }
  // The device tree supplies register and mask, so that other bits of this shared register are
  // preserved.
  return regmap_update_bits(map, cells[1], cells[2], value);
}

int set_interface(udevice *dev) {
  phy_interface_t interface = dev_read_phy_mode(dev);
  if (interface == PHY_INTERFACE_MODE_NA) {
    dev_err(dev, "Invalid PHY interface\n");
    return -EINVAL;
  }
  auto *eqos = priv<eqos_priv>(dev);
  bool has_clock = !clk_get_by_name(dev, "eth-ck", &eqos->clk_ck);
  // "eth-ck" is optional. An empty handle fails clk_valid(), by which the functions below leave it
  // out.
  if (!has_clock) eqos->clk_ck = {};
  return board_interface_eth_init(dev, interface, has_clock ? clk_get_rate(&eqos->clk_ck) : 0) ? -EINVAL : 0;
}

}  // namespace

int eqos_probe_resources_vexa(udevice *dev) {
  if (int error = set_interface(dev)) return error;
  auto *eqos = priv<eqos_priv>(dev);
  const struct {
    const char *name, *use;
    clk *clock;
  } clocks[] = {{"vxamaceth", "master_bus", &eqos->clk_master_bus},
                {"mac-clk-rx", "rx", &eqos->clk_rx},
                {"mac-clk-tx", "tx", &eqos->clk_tx}};
  // Clocks obtained before a failure are not freed here; eqos_probe() does that through
  // eqos_remove_resources_vexa().
  for (auto &[name, use, clock] : clocks)
    if (int error = clk_get_by_name(dev, name, clock)) {
      dev_err(dev, "clk_get_by_name(%s) failed: %d\n", use, error);
      return error;
    }
  int error = device_get_supply_regulator(dev, "phy-supply", &eqos->phy_supply);
  // The supply is optional: -ENOENT passes silently, and other errors are logged but don't fail
  // the probe.
  if (error && error != -ENOENT) dev_err(dev, "device_get_supply_regulator failed: %d\n", error);
  return 0;
}

void eqos_remove_resources_vexa(udevice *dev) {
  auto *eqos = priv<eqos_priv>(dev);
  // Testing each handle makes this usable after a probe that obtained only some of the clocks.
  for (clk *clock : {&eqos->clk_tx, &eqos->clk_rx, &eqos->clk_master_bus, &eqos->clk_ck})
    if (clk_valid(clock)) clk_free(clock);
}

int eqos_start_clks_vexa(udevice *dev) {
  auto *eqos = priv<eqos_priv>(dev);
  const struct {
    const char *name;
    clk *clock;
  } clocks[] = {{"clk_master_bus", &eqos->clk_master_bus},
                {"clk_rx", &eqos->clk_rx},
                {"clk_tx", &eqos->clk_tx},
                {"clk_ck", &eqos->clk_ck}};
  // clk_ck is last in the table so that a count of 3 leaves it out, either because it doesn't
  // exist or because it is already on.
  int count = clk_valid(&eqos->clk_ck) && !eqos->clk_ck_enabled ? 4 : 3;
  // On failure, the clocks enabled so far are disabled in reverse: if clk_tx fails at index 2,
  // clk_rx and then clk_master_bus.
  for (int i = 0; i < count; i++)
    if (int error = clk_enable(clocks[i].clock)) {
      dev_err(dev, "clk_enable(%s) failed: %d\n", clocks[i].name, error);
      while (i--) clk_disable(clocks[i].clock);
      return error;
    }
  eqos->clk_ck_enabled = clk_valid(&eqos->clk_ck);
  return 0;
}

// clk_ck stays on, and clk_ck_enabled stays set, so another start with the same eqos_priv doesn't
// enable it twice.
void eqos_stop_clks_vexa(udevice *dev) {
  auto *eqos = priv<eqos_priv>(dev);
  for (clk *clock : {&eqos->clk_tx, &eqos->clk_rx, &eqos->clk_master_bus}) clk_disable(clock);
}

int eqos_phy_power_on_vexa(udevice *dev) {
  // Without a regulator there is nothing to switch, which counts as success.
  udevice *supply = priv<eqos_priv>(dev)->phy_supply;
  int error = supply ? regulator_set_enable_if_allowed(supply, true) : 0;
  if (error) dev_err(dev, "%s: Error enabling phy supply\n", __func__);
  return error;
}

}  // namespace tarn
