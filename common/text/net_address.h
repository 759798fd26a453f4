// IPv4 and Ethernet addresses, and their text form.
#pragma once

#include "lib/bytes.h"

namespace tarn {

constexpr int ARP_HLEN = 6;  // bytes of an Ethernet address

struct in_addr {
  be32 s_addr;
};

// Returns 0.0.0.0 if the text is null or malformed.
in_addr string_to_ip(const char *text);
// Missing groups become zero bytes.
void string_to_enetaddr(const char *text, u8 *address);

bool is_multicast_ethaddr(const u8 *addr);
bool is_zero_ethaddr(const u8 *addr);
// Whether a device may have this address.
inline bool is_valid_ethaddr(const u8 *addr) { return !is_multicast_ethaddr(addr) && !is_zero_ethaddr(addr); }

}  // namespace tarn
