// Runs one list of start-up steps. If a step fails, prints its address and hangs.
#pragma once

#include <span>

namespace tarn {

using init_fnc_t = int (*)();

void run_steps(std::span<const init_fnc_t> steps);

// A step that only calls schedule(), for periodic work such as servicing the watchdog.
[[nodiscard]] int init_func_watchdog_reset();

// Steps with a file of their own.
[[nodiscard]] int fdtdec_setup();
[[nodiscard]] int dram_init();
[[nodiscard]] int console_init_f();
[[nodiscard]] int console_init_r();
extern "C" [[nodiscard]] int unmask_serrors();  // they cause a crash dump

// Called by the last step: preboot script, countdown, boot command, then the interactive shell, which never ends.
[[noreturn]] void main_loop();

}  // namespace tarn
