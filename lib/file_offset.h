// File offsets.
#pragma once

#include "lib/types.h"

namespace tarn {

// A place in a file or on a flash memory; negative ones are errors or not there.
using loff_t = s64;

}  // namespace tarn
