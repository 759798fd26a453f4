// The independent watchdog: once started it cannot be stopped, and resets the board when it is not served in time.
#pragma once

#include <functional>

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

// A write of the start key makes the watchdog run, and nothing but a reset clears that again.
// Serving it stores the present time, and look_at_the_time() compares this with patience(), which
// follows from the prescaler and reload values. It has no timer of its own, so it bites when that
// method is called after the deadline. The two settings can be written after their key, and not
// again until the last value has been taken over.
struct IwdgState {
  uint32_t prescaler = 0, reload = 0xfff;
  bool open = false, running = false;
  Nanoseconds served = 0;
  Nanoseconds prescaler_taken = 0, reload_taken = 0;  // when the watchdog's own clock has seen the new value
};

class Iwdg : public StatefulPeripheral<IwdgState> {
 public:
  static constexpr uint64_t kBase = 0x44010000, kClock = 32'000;

  explicit Iwdg(const Clock &clock) : StatefulPeripheral("iwdg1", kBase, 0x400), clock_(clock) {}

  std::function<void()> bite;  // resets the board

  bool running() const { return state.running; }
  // A prescaler of 0 divides by 4, and from 6 on by 256. The values after a reset give 4096 * 4 =
  // 16384 ticks of 32 kHz, or 512 ms.
  Nanoseconds patience() const {
    unsigned shift = std::min(state.prescaler, 6u) + 2;
    return (uint64_t(state.reload + 1) << shift) * kSecond / kClock;
  }
  // Called as time passes.
  void look_at_the_time() {
    if (state.running && clock_.now() > state.served + patience() && bite) bite();
  }

  uint32_t read(uint32_t offset, unsigned) override {
    switch (offset) {
      case kPrescaler: return state.prescaler;
      case kReload: return state.reload;
      case kStatus:
        // Bits 0 and 1 tell that the prescaler or the reload value is still being taken over, bit
        // 8 that the watchdog runs.
        return uint32_t{clock_.now() < state.prescaler_taken} | uint32_t{clock_.now() < state.reload_taken} << 1 |
               uint32_t{state.running} << 8;
      case kVersion: return 0x31;
      default: return 0;
    }
  }

  void write(uint32_t offset, unsigned, uint32_t value) override {
    // Five ticks of 32 kHz are 156.25 microseconds.
    constexpr Nanoseconds kFiveTicks = 5 * kSecond / kClock;
    if (offset == kKey) {
      // Any other key closes the settings again, including the one that serves the watchdog.
      // Starting counts as serving, so the first period begins with the start.
      state.open = value == 0x5555;
      if (value == 0xcccc) state.running = true;
      if (value == 0xcccc || value == 0xaaaa) state.served = clock_.now();
    } else if (offset == kPrescaler || offset == kReload) {
      bool prescaler = offset == kPrescaler;
      Nanoseconds &taken = prescaler ? state.prescaler_taken : state.reload_taken;
      if (!state.open) return violation("written without the key", offset);
      if (clock_.now() < taken) return violation("written again while the last value is being taken over", offset);
      (prescaler ? state.prescaler : state.reload) = value & (prescaler ? 0xf : 0xfff);
      taken = clock_.now() + kFiveTicks;
    }
  }

  void reset(Reset) override { state = {}; }

 private:
  enum Register : uint32_t { kKey = 0x00, kPrescaler = 0x04, kReload = 0x08, kStatus = 0x0c, kVersion = 0x3f4 };
  const Clock &clock_;
};

}  // namespace tarn::simboard
