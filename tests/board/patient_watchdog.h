// Measures how regularly the loader services its watchdog.
#pragma once

#include <algorithm>

#include "simboard/board.h"
#include "tests/board/session.h"

namespace tarn {

// A watchdog in the secure firmware that never resets the board, but records the longest time it wasn't serviced.
class PatientWatchdog : public simboard::SecureService {
 public:
  explicit PatientWatchdog(const simboard::Clock &clock) : clock_(clock) {}
  static PatientWatchdog *join(Board &board) {
    auto service = std::make_unique<PatientWatchdog>(board.clock);
    PatientWatchdog *watchdog = service.get();
    board.firmware.add(std::move(service));
    return watchdog;
  }

  simboard::Outcome call(simboard::CallRegisters &x) override {
    if (uint32_t(x[0]) != 0x82003d07) return simboard::Outcome::kNotMine;
    enum : uint64_t { kLimits = 0, kServe = 3, kTimeLeft = 4 };
    if (x[1] == kServe) {
      longest_wait = std::max(longest_wait, clock_.now() - served_);
      served_ = clock_.now();
    }
    x[0] = x[1] == kTimeLeft ? uint64_t(-8) : 0;
    if (x[1] == kLimits) x[1] = 1, x[2] = 100;
    return simboard::Outcome::kReturn;
  }

  Nanoseconds longest_wait = 0;

 private:
  const simboard::Clock &clock_;
  Nanoseconds served_ = 0;
};

// The watchdog's device tree node. The loader services a watchdog four times in `hw_margin_ms`, so this one every
// millisecond.
constexpr char kPatientWatchdogNode[] =
    "wdt { compatible = \"arm,smc-wdt\"; arm,smc-id = <0x82003d07>; q-tarn,autostart; hw_margin_ms = <4>; };";

}  // namespace tarn
