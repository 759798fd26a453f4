// Ends by returning from its entry point.
#include "efi/api/console.h"
#include "efi/api/system_table.h"

using namespace tarn;

extern "C" efi_status_t efi_main(efi_handle_t, efi_system_table *system) {
  asm volatile("mov x18, #0" ::: "x18");  // programs may change x18
  system->con_out->output_string(system->con_out, u"EFI application returning w/o calling Exit\n");
  return EFI_INCOMPATIBLE_VERSION;
}
