// Receives a file by the Kermit protocol over the console.
#pragma once

#include "lib/types.h"

namespace tarn {

// Stores the file at `address`. Returns its size, or 0 if it is empty or the transfer was aborted.
size_t kermit_receive(ulong address);

}  // namespace tarn
