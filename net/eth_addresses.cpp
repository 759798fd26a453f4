// The MAC addresses of the Ethernet devices in the environment.
#include <algorithm>

#include "env.h"
#include "error_codes.h"
#include "format.h"
#include "net.h"

namespace tarn {
namespace {

struct VariableName {
  char text[32];
  VariableName(const char *base_name, int index) {
    if (index) snprintf(text, sizeof(text), "%s%daddr", base_name, index);
    else snprintf(text, sizeof(text), "%saddr", base_name);
  }
};

}  // namespace

bool is_multicast_ethaddr(const u8 *addr) { return addr[0] & 1; }
bool is_zero_ethaddr(const u8 *addr) { return std::all_of(addr, addr + ARP_HLEN, [](u8 byte) { return !byte; }); }

int eth_env_get_enetaddr_by_index(const char *base_name, int index, u8 *enetaddr) {
  return eth_env_get_enetaddr(VariableName{base_name, index}.text, enetaddr);
}

int eth_env_set_enetaddr_by_index(const char *base_name, int index, const u8 *enetaddr) {
  VariableName name{base_name, index};
  u8 present[ARP_HLEN];
  if (eth_env_get_enetaddr(name.text, present)) return -EEXIST;
  return eth_env_set_enetaddr(name.text, enetaddr);
}

}  // namespace tarn
