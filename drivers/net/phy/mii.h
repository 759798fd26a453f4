// The registry of MDIO buses.
#pragma once

namespace tarn {

void miiphy_init();

}  // namespace tarn
