// Transceivers as devices below the MAC that owns their bus: they have a reset line, and other MACs find the bus
// through them.
#pragma once

#include "lib/types.h"

namespace tarn {

struct mii_dev;
struct udevice;

[[nodiscard]] int eth_phy_binds_nodes(udevice *eth_dev);
// The bus that another MAC owns and that this one shares, or null.
mii_dev *eth_phy_get_mdio_bus(udevice *eth_dev);
// Tells the transceivers below a MAC which bus they are on; with null, that it is gone.
int eth_phy_set_mdio_bus(udevice *eth_dev, mii_dev *mdio_bus);
void eth_phy_reset(udevice *dev, int value);

}  // namespace tarn
