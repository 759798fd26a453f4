// The USB host stack. No controller is driven yet.
#include "error_codes.h"
#include "usb.h"

namespace tarn {

int usb_init() { return -ENODEV; }
int usb_stop() { return 0; }

}  // namespace tarn
