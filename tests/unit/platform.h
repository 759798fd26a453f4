// The simulated platform below the portable sources, as unit tests see and control it.
#pragma once

#include <string>

#include "lib/types.h"

namespace tarn {

extern std::string console_output;  // everything printed; clear it as you like
extern std::string console_input;   // what the user has typed ahead
extern void (*on_idle_console)();   // called when code waits for a key, but no input is left
extern u64 clock_us;                // only advances when code reads the clock or polls for a key
extern u64 clock_step_us;           // how far each reading advances the clock; larger steps make long waits faster
extern void (*on_clock)();          // called at each reading of the clock, to simulate hardware that works meanwhile

// Makes memalign() return memory below 4 GiB, for devices with 32-bit addresses. It is freed after the test.
extern bool heap_is_low;
extern size_t most_reallocated;  // realloc() fails for larger blocks

// Called for each memory range that is flushed from the data cache (`fresh` is false) or invalidated (`fresh` is true).
extern void (*on_cache_maintenance)(ulong start, ulong stop, bool fresh);

}  // namespace tarn
