// The network device for applications.
#pragma once

#include "efi/api/network.h"

namespace tarn {

// Returns EFI_SUCCESS without installing the protocol if there is no network device.
[[nodiscard]] efi_status_t efi_net_register();
// Stops the device after a program has ended, because not all programs do that.
void efi_net_end_use();
// Stores the reply that the loader's DHCP client has received, possibly long before UEFI is initialised.
void efi_net_set_dhcp_ack(const void *pkt, int len);

}  // namespace tarn
