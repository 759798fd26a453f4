// Stands in for the self-test until it is built.
#include "efi/selftest/selftest.h"

namespace tarn {

efi_status_t efi_selftest(efi_handle_t image, efi_system_table *system_table) { return EFI_UNSUPPORTED; }

}  // namespace tarn
