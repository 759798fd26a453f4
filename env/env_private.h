// What the files of the environment share among themselves.
#pragma once

#include "lib/types.h"

namespace tarn {

// The counter of the stored copy that was read or last written.
extern u8 env_counter;

}  // namespace tarn
