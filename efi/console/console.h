// The text console for applications, and the line editor of the menus.
#pragma once

#include "efi/api/console.h"

namespace tarn {

class GivenUpMemory;

extern efi_simple_text_output_protocol efi_con_out;
extern efi_simple_text_input_protocol efi_con_in;
extern efi_simple_text_input_ex_protocol efi_con_in_ex;

// Installs the console's protocols on the firmware's handle, during start-up.
[[nodiscard]] efi_status_t efi_console_register();
// Removes the key notifications whose functions are in memory that a program has given up.
void efi_forget_keys(const GivenUpMemory &memory);
// Determines the console's size, once. Call it only when a program or menu needs the size: a terminal has to be asked
// for it, and keys that are typed meanwhile may get lost.
void efi_setup_console_size();

using efi_console_filter_func = efi_status_t (*)(efi_input_key *key);
[[nodiscard]] efi_status_t efi_console_get_u16_string(efi_simple_text_input_protocol *cin, char16_t *buf, size_t count,
                                                      efi_console_filter_func filter_func, int row, int col);

}  // namespace tarn
