// Runs one list of start-up steps; a step that fails is named and stops the board.
#pragma once

#include <span>

#include "arch/init.h"

namespace tarn {

void run_steps(std::span<const init_fnc_t> steps);

// A step that only gives periodic work, such as servicing a watchdog, its chance.
int init_func_watchdog_reset();

}  // namespace tarn
