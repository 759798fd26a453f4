// What a native test sees of the platform below the portable sources.
#pragma once

#include <string>

#include "lib/types.h"

namespace tarn {

extern std::string console_output;  // everything printed; clear it as you like
extern std::string console_input;   // what the user has typed ahead
extern void (*on_idle_console)();   // called when somebody waits for a key that nobody has typed
extern u64 clock_us;                // time only passes while somebody waits or asks for it
extern u64 clock_step_us;           // how much passes with each look at it; long waits cost less with more
extern void (*on_clock)();          // called with each look at it: the hardware does its work meanwhile

// Aligned heap memory then lies below 4 GiB, where simple devices reach it. It lasts until the end of the test.
extern bool heap_is_low;

// Told of each range of memory that is cleaned for a device (`fresh` false) or read anew after it (`fresh` true).
extern void (*on_cache_maintenance)(ulong start, ulong stop, bool fresh);

}  // namespace tarn
