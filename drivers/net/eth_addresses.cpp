// The MAC addresses of the Ethernet devices in the environment.
#include <cstring>

#include "common/text/format.h"
#include "drivers/net/eth.h"
#include "env/env.h"

namespace tarn {
namespace {

// Builds the names of environment variables from a base name and a device index, and reads or
// writes the MAC address kept there. Index 0 is left out of the name: "eth" gives "ethaddr" for 0
// and "eth1addr" for 1.
struct VariableName {
  char text[32];
  VariableName(const char *base_name, int index) {
    if (index) snprintf(text, sizeof(text), "%s%daddr", base_name, index);
    else snprintf(text, sizeof(text), "%saddr", base_name);
  }
};

}  // namespace

int eth_env_get_enetaddr_by_index(const char *base_name, int index, u8 *enetaddr) {
  return eth_env_get_enetaddr(VariableName{base_name, index}.text, enetaddr);
}

int eth_env_set_enetaddr_by_index(const char *base_name, int index, const u8 *enetaddr) {
  return eth_env_set_enetaddr(VariableName{base_name, index}.text, enetaddr);
}

// Only the pointer is tested, so a variable set to "0" also returns true.
bool eth_mac_skip(int index) {
  char name[32];
  if (index) snprintf(name, sizeof name, "eth%dmacskip", index);
  else strcpy(name, "ethmacskip");
  return env_get(name);
}

}  // namespace tarn
