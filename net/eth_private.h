// Declarations that the source files of the Ethernet class share.
#pragma once

#include "drivers/net/eth.h"
#include "net/eth_current.h"

namespace tarn {

eth_uclass_priv &eth_class();
void eth_common_init();
void eth_choose_address(udevice *dev);  // after each probe

}  // namespace tarn
