// Where the data of a serial download go.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

// Puts a part of the file into RAM or flash memory. 0, a flash_error, or a negative error when the place belongs to
// somebody else.
[[nodiscard]] int store_received(ulong address, std::span<const u8> data);
// Tells the user why that failed.
void report_refused(int error, ulong address, ulong length);

}  // namespace tarn
