// What the parts of the console share.
#pragma once

#include <optional>

#include "efi/api/console.h"

namespace tarn {

// Reads a key's characters, of which one is ready. Nothing when they make no key.
std::optional<efi_key_data> read_key();

// Holds one key at most: decodes what the user has typed and tells those who wait.
void efi_cin_check();

}  // namespace tarn
