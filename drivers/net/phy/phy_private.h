// Helpers for the PHY drivers.
#pragma once

#include "drivers/net/phy/mii_registers.h"
#include "drivers/net/phy/phy.h"

namespace tarn {

// Access to the clause 22 registers.
inline int read_register(phy_device *phydev, int reg) { return phy_read(phydev, MDIO_DEVAD_NONE, reg); }
inline int write_register(phy_device *phydev, int reg, int value) {
  return phy_write(phydev, MDIO_DEVAD_NONE, reg, u16(value));
}

// Whether the PHY must delay the clock of a direction relative to the data, because neither the MAC nor the board does.
inline bool delays_transmit(const phy_device *phydev) {
  return phydev->interface == PHY_INTERFACE_MODE_RGMII_ID || phydev->interface == PHY_INTERFACE_MODE_RGMII_TXID;
}
inline bool delays_receive(const phy_device *phydev) {
  return phydev->interface == PHY_INTERFACE_MODE_RGMII_ID || phydev->interface == PHY_INTERFACE_MODE_RGMII_RXID;
}

}  // namespace tarn
