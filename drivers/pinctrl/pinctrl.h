// Pin control: puts the pins of a device into a named state of its device-tree node.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

int pinctrl_select_state(udevice *dev, const char *statename);

}  // namespace tarn
