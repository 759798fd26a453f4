// IPv4 and Ethernet addresses as text.
#pragma once

#include "bytes.h"

namespace tarn {

struct in_addr {
  be32 s_addr;
};

// 0.0.0.0 for a null or malformed text.
in_addr string_to_ip(const char *text);
// Missing groups become zero bytes.
void string_to_enetaddr(const char *text, u8 *address);

}  // namespace tarn
