// The USB host stack.
#pragma once

namespace tarn {

int usb_init();
int usb_stop();

}  // namespace tarn
