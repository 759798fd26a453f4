// See watchdog_service.h.
#include "simboard/firmware/watchdog_service.h"

namespace tarn::simboard {

namespace {

// Answers one firmware call: x1 selects the operation, x2 is its argument, and x0 returns the
// status. Timeout, running flag and deadline are shared by the operations; a timeout must be set
// before the watchdog can be enabled.
enum Call : uint64_t { kInit, kSetTimeout, kEnable, kServe, kTimeLeft };
enum Answer : uint32_t { kDone = 0, kInvalid = uint32_t(-2), kNotRunning = uint32_t(-8) };

}  // namespace

void WatchdogService::serve() {
  // Serving at 10 s with a timeout of 32 s moves the deadline to 42 s. It is stored before the
  // clock hears of the change.
  state_.bites_at = clock_.now() + state_.seconds * kSecond;
  clock_.alarm_changed();
  clock_.end_of_wait();  // the firmware is active, even if it goes on waiting afterwards
}

void WatchdogService::start(uint32_t seconds) {
  state_.seconds = seconds;
  state_.running = true;
  serve();
}

Outcome WatchdogService::call(CallRegisters &x) {
  if (uint32_t(x[0]) != kFunction) return Outcome::kNotMine;
  uint64_t call = x[1], argument = x[2];
  x[0] = kDone;
  switch (call) {
    case kInit:
      x[1] = kShortest;
      x[2] = kLongest;
      break;
    case kSetTimeout:
      // A running deadline keeps its old value until the next serve().
      if (argument < kShortest || argument > kLongest) x[0] = kInvalid;
      else state_.seconds = uint32_t(argument);
      break;
    case kEnable:
      if (argument > 1 || (argument && !state_.seconds)) x[0] = kInvalid;
      else if (argument) start(state_.seconds);
      else state_.running = false;
      break;
    case kServe:
      if (state_.running) serve();
      else x[0] = kNotRunning;
      break;
    case kTimeLeft:
      if (state_.running) x[1] = (state_.bites_at - clock_.now()) / kSecond;
      else x[0] = kNotRunning;
      break;
    default: x[0] = kInvalid;
  }
  return Outcome::kReturn;
}

}  // namespace tarn::simboard
