// The default address for loading files.
#pragma once

#include "lib/types.h"

namespace tarn {

extern ulong image_load_addr;  // kept equal to the variable "loadaddr"

}  // namespace tarn
