#pragma once

#include "efi/api/types.h"

namespace tarn {

// Removes everything that a program has left behind and that refers to its memory, which is about to be freed. If an
// error is returned, something is still in use, and the memory must not be freed.
[[nodiscard]] efi_status_t forget_leftovers(const void *image, u64 size);

// Closes all protocols that the agent has opened.
void close_openings_of(efi_handle_t agent);

}  // namespace tarn
