// The standard registers of a PHY in words.
#pragma once

#include "cmd/number_range.h"
#include "lib/types.h"

namespace tarn {

constexpr uint kDumpedRegisters = 11;  // 0 to 5, 9 and 10 of them are described
void mii_dump(const u16 (&values)[kDumpedRegisters], NumberRange registers);

}  // namespace tarn
