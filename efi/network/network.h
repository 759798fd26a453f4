// The network device for applications.
#pragma once

#include "efi/api/network.h"

namespace tarn {

// Succeeds without a protocol when there is no network device.
[[nodiscard]] efi_status_t efi_net_register();
// When a program has ended: not all of them stop the device.
void efi_net_end_use();
// The DHCP client's answer, which may arrive long before UEFI is set up.
void efi_net_set_dhcp_ack(const void *pkt, int len);

}  // namespace tarn
