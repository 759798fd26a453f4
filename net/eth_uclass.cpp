// Ethernet devices. None is driven yet.
#include "error_codes.h"
#include "format.h"
#include "net.h"

namespace tarn {

int eth_initialize() {
  printf("No ethernet found.\n");
  return 0;
}

int eth_get_dev_index() { return -1; }
const char *eth_get_name() { return "unknown"; }

}  // namespace tarn
