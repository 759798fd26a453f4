// The true random-number generator. Its configuration can be written only while its conditional reset is held. The
// words come from a fixed sequence, so that runs repeat.
#pragma once

#include "simboard/clock.h"
#include "simboard/peripheral.h"

namespace tarn::simboard {

struct RngState {
  uint32_t control = 0x00f00d00, noise = 0x0003af66, health = 0x000072ac;
  uint32_t errors = 0;
  Nanoseconds reset_done = 0;
  Nanoseconds word_ready = 0;
  uint64_t sequence = 1;
  int seed_errors = 0, zero_words = 0;
};

class Rng : public StatefulPeripheral<RngState> {
 public:
  static constexpr uint64_t kBase = 0x42020000;
  static constexpr uint32_t kKernelClock = 64'000'000, kFastestNoiseClock = 48'000'000;

  explicit Rng(Clock &clock) : StatefulPeripheral("rng", kBase, 0x400), clock_(clock) {}

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset) override { state = {}; }

  // The next words fail: with a seed error, or with 0 in the data register.
  void fail_seed(int times) { state.seed_errors = times; }
  void deliver_zero(int times) { state.zero_words = times; }

 private:
  bool in_reset() const;
  void update();
  void prepare_word();

  Clock &clock_;
};

}  // namespace tarn::simboard
