// Watchdogs. None is driven yet.
#include "watchdog.h"

namespace tarn {

int initr_watchdog() { return 0; }

}  // namespace tarn
