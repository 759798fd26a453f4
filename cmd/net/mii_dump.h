// Explains the contents of a PHY's standard registers.
#pragma once

#include "cmd/number_range.h"
#include "lib/types.h"

namespace tarn {

constexpr uint kDumpedRegisters = 11;  // only registers 0 to 5, 9 and 10 are described
void mii_dump(const u16 (&values)[kDumpedRegisters], NumberRange registers);

}  // namespace tarn
