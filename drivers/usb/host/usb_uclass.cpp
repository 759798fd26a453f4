// The USB host stack. No controller is driven yet.
#include "drivers/usb/host/usb_host.h"
#include "lib/error_codes.h"

namespace tarn {

int usb_init() { return -ENODEV; }
int usb_stop() { return 0; }

}  // namespace tarn
