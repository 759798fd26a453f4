// Counts how often the code under test services the watchdog.
#pragma once

#include "common/time/cyclic.h"

namespace tarn {

class WatchdogCounter {
 public:
  WatchdogCounter() : cyclic_{cyclic_register(count, 0, "counter", this)} {}
  ~WatchdogCounter() { cyclic_unregister(cyclic_); }
  int calls = 0;

 private:
  static void count(void *counter) { ++static_cast<WatchdogCounter *>(counter)->calls; }
  cyclic_info *cyclic_;
};

}  // namespace tarn
