// Stands in for this folder until it is built: there is no such protocol.
#include "efi/rng/rng.h"

namespace tarn {

efi_status_t efi_rng_register() { return EFI_SUCCESS; }

}  // namespace tarn
