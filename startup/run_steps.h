// Runs one list of start-up steps; a step that fails is named and stops the board.
#pragma once

#include <span>

namespace tarn {

using init_fnc_t = int (*)();

void run_steps(std::span<const init_fnc_t> steps);

// A step that only gives periodic work, such as servicing a watchdog, its chance.
[[nodiscard]] int init_func_watchdog_reset();

// Steps with a file of their own.
[[nodiscard]] int fdtdec_setup();
[[nodiscard]] int dram_init();
[[nodiscard]] int console_init_f();
[[nodiscard]] int console_init_r();

// What follows the last step: preboot script, countdown, boot command, then the interactive shell for good.
[[noreturn]] void main_loop();

}  // namespace tarn
