// Writes the files that another emulator needs to continue after the loader has entered an operating system.
#pragma once

#include <filesystem>

#include "simboard/board.h"

namespace tarn::simboard {

// Writes `folder`/ram.bin (all RAM from 0x80000000, as a sparse file) and `folder`/regs.json (the registers, and the
// memory that peripherals, the secure OS and the coprocessor are still using).
void write_handover(Board &board, const std::filesystem::path &folder);

}  // namespace tarn::simboard
