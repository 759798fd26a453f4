// Ethernet PHYs as child devices of the MAC that owns their bus. They control the PHY's reset line, and other MACs find
// the shared bus through them.
#pragma once

#include "lib/types.h"

namespace tarn {

struct mii_dev;
struct udevice;

[[nodiscard]] int eth_phy_binds_nodes(udevice *eth_dev);
// Returns the bus if another MAC owns it and this one shares it, otherwise null.
mii_dev *eth_phy_get_mdio_bus(udevice *eth_dev);
// Tells the PHY devices below a MAC which bus they are on, or with null that the bus is gone.
int eth_phy_set_mdio_bus(udevice *eth_dev, mii_dev *mdio_bus);
void eth_phy_reset(udevice *dev, int value);

}  // namespace tarn
