// The text console for applications, and the line editor of the menus.
#pragma once

#include "efi/api/console.h"

namespace tarn {

class GivenUpMemory;

extern efi_simple_text_output_protocol efi_con_out;
extern efi_simple_text_input_protocol efi_con_in;
extern efi_simple_text_input_ex_protocol efi_con_in_ex;

// During start-up: the protocols on the firmware's handle.
[[nodiscard]] efi_status_t efi_console_register();
// Programs that wait for keys and are gone.
void efi_forget_keys(const GivenUpMemory &memory);
// Asks the terminal for its size, once, when the first program or menu is about to need it: what a user types in the
// meantime may get lost.
void efi_setup_console_size();

using efi_console_filter_func = efi_status_t (*)(efi_input_key *key);
[[nodiscard]] efi_status_t efi_console_get_u16_string(efi_simple_text_input_protocol *cin, char16_t *buf, size_t count,
                                                      efi_console_filter_func filter_func, int row, int col);

}  // namespace tarn
