// The board's virtual time: one nanosecond for each instruction executed, plus what the firmware was spared of waiting.
// It depends on nothing outside, so a run repeats exactly, and a countdown of five seconds takes no real time.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <utility>

namespace tarn::simboard {

using Nanoseconds = uint64_t;
constexpr Nanoseconds kMicrosecond = 1000, kMillisecond = 1000 * kMicrosecond, kSecond = 1000 * kMillisecond;

class Clock {
 public:
  static constexpr uint64_t kCounterFrequency = 64'000'000;  // CNTFRQ_EL0

  struct State {
    uint64_t instructions = 0;
    Nanoseconds skipped = 0;
    // The firmware is taken to wait when it looks at the time or at an empty receiver again and again with nothing
    // else between; these describe the current series of such looks.
    uint64_t last_look = 0;
    Nanoseconds series_skipped = 0;
    Nanoseconds last_look_for_input = 0;  // in skipped time
  };

  State state;

  Nanoseconds now() const {
    if (real_time_) return std::chrono::nanoseconds(std::chrono::steady_clock::now() - wall_start_).count();
    return state.instructions + state.skipped;
  }
  uint64_t counter() const {
    Nanoseconds t = now();
    return t / kSecond * kCounterFrequency + t % kSecond * kCounterFrequency / kSecond;
  }

  void follow_wall_clock() { real_time_ = true; }

  // Called when the firmware looks at the time or for input that is not there. In a waiting loop the steps grow with
  // the time already waited, so that a wait is overshot by a few percent at most and still ends after some hundred
  // looks. They must not grow faster: firmware that works through 256 buffered characters looks for more at each one.
  // Between two looks for input the steps are small against the time since the first, so that one can tell what the
  // firmware does there.
  enum class LookFor { kTime, kInput };
  void firmware_waits(LookFor what = LookFor::kTime) {
    constexpr uint64_t kLoopLength = 3000;
    bool same_series = state.instructions - state.last_look < kLoopLength;
    state.last_look = state.instructions;
    if (!same_series) state.series_skipped = 0;
    Nanoseconds step = state.series_skipped / 64 + kMicrosecond / 4;
    if (step > kLongestStep) step = kLongestStep;
    if (what == LookFor::kTime)
      step = std::min(step, (state.skipped - state.last_look_for_input) / 4 + kMicrosecond / 4);
    state.series_skipped += step;
    skip(step);
    if (what == LookFor::kInput) state.last_look_for_input = state.skipped;
    if (waiting_) waiting_();
    look_at_alarm();
  }

  // Something happened that the firmware may have waited for: the next wait is a new one.
  void end_of_wait() { state.series_skipped = 0; }

  // Called at every step of a wait, to look whether it should go on.
  void set_waiting(std::function<void()> waiting) { waiting_ = std::move(waiting); }

  // For what happens by itself at some time, such as a watchdog's bite. `ring` does what is due and returns when the
  // next is; who changes that time says so. It is looked at once in a millisecond, or after each step of a wait.
  void set_alarm(std::function<Nanoseconds()> ring) { ring_ = std::move(ring); }
  void alarm_changed() { alarm_ = 0; }
  void look_at_alarm() {
    if (ring_ && now() >= alarm_) alarm_ = ring_();
  }

  // Lets a live partner (a person at the terminal, a program on a pipe) keep up. It is given the time by which the
  // board would run ahead of the wall clock, may return early when there is input, and tells whether it is still there.
  void set_partner(std::function<bool(Nanoseconds ahead)> partner) {
    partner_ = std::move(partner);
    wall_start_ = std::chrono::steady_clock::now() - std::chrono::nanoseconds(state.instructions + state.skipped);
  }

 private:
  static constexpr Nanoseconds kLongestStep = 10 * kMillisecond;  // periodic work of the firmware is not jumped over

  void skip(Nanoseconds step) {
    if (real_time_) {
      Nanoseconds time = now();
      state.skipped += std::min(step, time - std::exchange(last_skip_, time));
      if (partner_ && step > kMillisecond && !partner_(step)) partner_ = nullptr;
      return;
    }
    state.skipped += step;
    if (!partner_) return;
    Nanoseconds wall = std::chrono::nanoseconds(std::chrono::steady_clock::now() - wall_start_).count();
    Nanoseconds board = state.instructions + state.skipped;
    if (board > wall + kMillisecond && !partner_(board - wall)) partner_ = nullptr;
  }

  bool real_time_ = false;
  Nanoseconds last_skip_ = 0;  // of the wall clock
  std::chrono::steady_clock::time_point wall_start_ = std::chrono::steady_clock::now();
  std::function<bool(Nanoseconds)> partner_;
  std::function<void()> waiting_;
  std::function<Nanoseconds()> ring_;
  Nanoseconds alarm_ = 0;
};

}  // namespace tarn::simboard
