// Ethernet devices. None is driven yet.
#include "lib/error_codes.h"
#include "lib/text/format.h"
#include "net/net.h"

namespace tarn {

int eth_initialize() {
  printf("No ethernet found.\n");
  return 0;
}

int eth_get_dev_index() { return -1; }
const char *eth_get_name() { return "unknown"; }

}  // namespace tarn
