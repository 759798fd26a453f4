// Parses network addresses from commands and from the environment.
#include "common/text/net_address.h"

#include <algorithm>

#include "common/text/format.h"

namespace tarn {

in_addr string_to_ip(const char *text) {
  if (!text) return {};
  u32 address = 0;
  for (int i = 0; i < 4; ++i) {
    char *end;
    ulong number = dectoul(text, &end);
    if (number > 255 || (i < 3 && *end != '.')) return {};
    address = address << 8 | u32(number);
    text = end + 1;
  }
  return {address};
}

void string_to_enetaddr(const char *text, u8 *address) {
  if (!address) return;
  for (int i = 0; i < ARP_HLEN; ++i) {
    char *end = nullptr;
    address[i] = text ? u8(hextoul(text, &end)) : 0;
    if (text) text = *end ? end + 1 : end;
  }
}

bool is_multicast_ethaddr(const u8 *addr) { return addr[0] & 1; }
bool is_zero_ethaddr(const u8 *addr) {
  return std::all_of(addr, addr + ARP_HLEN, [](u8 byte) { return !byte; });
}

}  // namespace tarn
