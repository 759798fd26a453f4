// The independent watchdog: counts down on the slow internal oscillator, whatever the rest of the chip does, and resets
// the board at zero. Once started, nothing but that reset stops it.
#pragma once

#include <functional>

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct IwdgState {
  uint32_t prescaler = 0, reload = 0xfff, window = 0xfff;
  bool unlocked = false, running = false;
  bool prescaler_written = false, reload_written = false;  // while the watchdog was off
  Nanoseconds prescaler_busy = 0, reload_busy = 0;         // until when a new value is being taken over
  Nanoseconds bites_at = 0;
};

class Iwdg : public StatefulPeripheral<IwdgState> {
 public:
  static constexpr Nanoseconds kNever = ~Nanoseconds(0);
  // From version 0x31 on, the status register tells whether the watchdog runs.
  static constexpr uint32_t kVersion = 0x40;

  Iwdg(std::string name, uint64_t base, Clock &clock)
      : StatefulPeripheral(std::move(name), base, 0x400), clock_(clock) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override { state = {}; }

  Nanoseconds bites_at() const { return state.running ? state.bites_at : kNever; }
  bool running() const { return state.running; }
  // Starts the watchdog, as an earlier boot stage would.
  void start();

 private:
  static constexpr Nanoseconds kOscillator = 32'000;  // Hz
  void serve();
  void take_over(bool &written, Nanoseconds &busy);

  Clock &clock_;
};

}  // namespace tarn::simboard
