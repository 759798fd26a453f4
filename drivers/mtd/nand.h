// Raw NAND flash.
#pragma once

#include "lib/types.h"

namespace tarn {

void nand_init();
ulong nand_size();  // all devices together, in KiB

}  // namespace tarn
