// Writes what another emulator needs to go on where the loader has entered an operating system.
#pragma once

#include <filesystem>

#include "simboard/board.h"

namespace tarn::simboard {

// DIR/ram.bin (all RAM from 0x80000000, with holes where nothing was written) and DIR/regs.json, which
// also names the memory that others than the processor go on using.
void write_handover(Board &board, const std::filesystem::path &folder);

}  // namespace tarn::simboard
