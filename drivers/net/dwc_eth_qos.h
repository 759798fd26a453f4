// Shared by the source files of the Ethernet controller's driver.
#pragma once

#include "drivers/clk/clk.h"
#include "drivers/net/phy/phy.h"
#include "dwc_eth_qos_rings.h"
#include "lib/mmio.h"

namespace tarn {

struct eqos_config {
  u32 config_mac;      // value of the field that enables receive queue 0
  uint axi_bus_width;  // in bytes
};

struct eqos_priv {
  eqos_rings rings;
  const eqos_config *config;
  Mmio regs;
  clk clk_master_bus, clk_rx, clk_tx, clk_ck;
  bool clk_ck_enabled, phy_clock_restored;
  udevice *phy_supply;
  mii_dev *mii;
  phy_device *phy;  // null until it has been configured
  u32 max_speed;    // 0: no limit
  bool started;
  bool reg_access_ok;  // false while stopped: the reset at the next start would undo any setting
};

// The SoC-specific part: clocks, interface mode and the PHY's supply.
[[nodiscard]] int eqos_probe_resources_vexa(udevice *dev);
void eqos_remove_resources_vexa(udevice *dev);
[[nodiscard]] int eqos_start_clks_vexa(udevice *dev);
void eqos_stop_clks_vexa(udevice *dev);
[[nodiscard]] int eqos_phy_power_on_vexa(udevice *dev);

[[nodiscard]] int eqos_mdio_read(mii_dev *bus, int addr, int devad, int reg);
[[nodiscard]] int eqos_mdio_write(mii_dev *bus, int addr, int devad, int reg, u16 val);

}  // namespace tarn
