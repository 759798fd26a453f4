// Ethernet transceivers as devices below their controller.
#pragma once

namespace tarn {

struct udevice;

int eth_phy_binds_nodes(udevice *eth_dev);

}  // namespace tarn
