// The secure firmware's watchdog, which is controlled by firmware calls.
#pragma once

#include "simboard/clock.h"
#include "simboard/firmware/secure_firmware.h"

namespace tarn::simboard {

class WatchdogService : public SecureService {
 public:
  static constexpr uint32_t kFunction = 0x82003d06;
  static constexpr uint32_t kShortest = 1, kLongest = 128;  // seconds
  static constexpr Nanoseconds kNever = ~Nanoseconds(0);

  explicit WatchdogService(Clock &clock) : clock_(clock) {}

  Outcome call(CallRegisters &x) override;
  void reset() override { state_ = {}; }
  std::any save() const override { return state_; }
  void restore(const std::any &saved) override { state_ = std::any_cast<const State &>(saved); }

  Nanoseconds bites_at() const { return state_.running ? state_.bites_at : kNever; }
  // Starts the watchdog, as an earlier boot stage would.
  void start(uint32_t seconds);

 private:
  struct State {
    uint32_t seconds = 0;
    bool running = false;
    Nanoseconds bites_at = 0;
  };
  void serve();

  Clock &clock_;
  State state_;
};

}  // namespace tarn::simboard
