// Stands in for this folder until it is built: there is no such protocol.
#include "efi/console/console.h"

namespace tarn {

constinit efi_simple_text_output_protocol efi_con_out = {};
constinit efi_simple_text_input_protocol efi_con_in = {};
constinit efi_simple_text_input_ex_protocol efi_con_in_ex = {};
efi_status_t efi_console_register() { return EFI_SUCCESS; }
void efi_setup_console_size() {}

}  // namespace tarn
