// Stands in for this folder until it is built: there is no such protocol.
#include "efi/graphics/graphics.h"

namespace tarn {

efi_status_t efi_gop_register() { return EFI_SUCCESS; }

}  // namespace tarn
