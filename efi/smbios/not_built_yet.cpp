// Stands in for this folder until it is built: there is no such protocol.
#include "efi/smbios/smbios.h"

namespace tarn {

efi_status_t efi_smbios_register() { return EFI_SUCCESS; }

}  // namespace tarn
