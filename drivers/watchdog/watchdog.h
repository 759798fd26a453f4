// Hardware watchdogs.
#pragma once

namespace tarn {

// Starts the watchdogs that ask for it; from then on schedule() services them.
int initr_watchdog();

}  // namespace tarn
