// Stands in for this folder until it is built: there is no such protocol.
#include "efi/network/network.h"

namespace tarn {

efi_status_t efi_net_register() { return EFI_SUCCESS; }
void efi_net_set_dhcp_ack(const void *pkt, int len) {}

}  // namespace tarn
