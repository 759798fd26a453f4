// Stores the data of a serial download.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

// Writes a part of the file to RAM or flash memory. Returns 0, a flash_error (positive), or a negative error code if
// data must not be written to this address.
[[nodiscard]] int store_received(ulong address, std::span<const u8> data);
// Prints why store_received() has failed.
void report_refused(int error, ulong address, ulong length);

}  // namespace tarn
