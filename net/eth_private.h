// What the parts of the Ethernet class share.
#pragma once

#include "net/eth.h"

namespace tarn {

eth_uclass_priv &eth_class();
// The current device while it is started: who sends or polls thousands of times does not look it up each time.
extern udevice *eth_started;
void eth_choose_address(udevice *dev);  // after each probe

}  // namespace tarn
