// What the source files of the console share.
#pragma once

#include <optional>

#include "efi/api/console.h"

namespace tarn {

// Reads and decodes a key whose first character is available. Returns nothing if the characters aren't a key.
std::optional<efi_key_data> read_key();

// If no key is buffered and the user has typed one, reads it and notifies the applications that registered for it.
// Signals `wait_for_key` as long as a key is buffered.
void efi_cin_check();

}  // namespace tarn
