// Stands in for this folder until it is built: there is no such protocol.
#include "efi/security/signature.h"

namespace tarn {

bool efi_secure_boot_enabled() { return false; }

}  // namespace tarn
