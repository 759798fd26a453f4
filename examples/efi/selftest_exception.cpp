// Executes an undefined instruction.
#include "efi/api/console.h"
#include "efi/api/system_table.h"

using namespace tarn;

extern "C" efi_status_t efi_main(efi_handle_t, efi_system_table *system) {
  system->con_out->output_string(system->con_out, u"EFI application triggers exception.\n");
  asm volatile(".word 0xe7f7defb");
  // Reached only if execution continues after the instruction; EFI_ABORTED then tells the caller
  // that no exception stopped the program.
  system->con_out->output_string(system->con_out, u"Exception not triggered.\n");
  return EFI_ABORTED;
}
