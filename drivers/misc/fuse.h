// The one-time-programmable words of the SoC, by bank and word number.
#pragma once

#include "lib/types.h"

namespace tarn {

[[nodiscard]] int fuse_read(u32 bank, u32 word, u32 *val);     // the copy that the hardware loaded at reset
[[nodiscard]] int fuse_sense(u32 bank, u32 word, u32 *val);    // the fuses themselves
[[nodiscard]] int fuse_prog(u32 bank, u32 word, u32 val);      // permanent
[[nodiscard]] int fuse_override(u32 bank, u32 word, u32 val);  // changes the copy until the next reset

}  // namespace tarn
