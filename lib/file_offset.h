// File offsets.
#pragma once

#include "lib/types.h"

namespace tarn {

// An offset in a file or a flash memory. Negative values are errors, or mean that there is none.
using loff_t = s64;

}  // namespace tarn
