// There are no transceivers yet.
#include "drivers/net/phy/eth_phy.h"
#include "drivers/net/phy/mii.h"
#include "lib/error_codes.h"

namespace tarn {

void miiphy_init() {}
int eth_phy_binds_nodes(udevice *) { return -ENXIO; }

}  // namespace tarn
