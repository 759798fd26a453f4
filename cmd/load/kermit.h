// Receives a file by the Kermit protocol over the console.
#pragma once

#include "lib/types.h"

namespace tarn {

// Stores the file at `address`. Returns its size, 0 when nothing was received.
size_t kermit_receive(ulong address);

}  // namespace tarn
