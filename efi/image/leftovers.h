#pragma once

#include "efi/api/types.h"

namespace tarn {

// Takes back what a program still offers from the memory that it is about to lose. With an error something is still in
// use, and the memory has to stay.
[[nodiscard]] efi_status_t forget_leftovers(const void *image, u64 size);

// Closes whatever the agent has opened.
void close_openings_of(efi_handle_t agent);

}  // namespace tarn
