// Watchdogs. None is driven yet.
#include "drivers/watchdog/watchdog.h"

namespace tarn {

int initr_watchdog() { return 0; }

}  // namespace tarn
