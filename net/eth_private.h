// What the parts of the Ethernet class share.
#pragma once

#include "drivers/net/eth.h"

namespace tarn {

eth_uclass_priv &eth_class();
void eth_choose_address(udevice *dev);  // after each probe

}  // namespace tarn
