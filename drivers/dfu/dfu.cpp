// Firmware download over USB. There is no device controller yet, hence no entity to write to.
#include "common/console/log.h"
#include "drivers/usb/usb.h"
#include "lib/error_codes.h"

namespace tarn {

int dfu_write_by_name(const char *dfu_entity_name, void *addr, uint len, const char *interface, const char *devstring) {
  log_err(LOGC_NONE, "DFU entity for alt: %d not found!\n", -1);
  return -ENODEV;
}

}  // namespace tarn
