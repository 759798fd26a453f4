// The board's virtual time: one nanosecond for each instruction executed, plus the time skipped while the firmware was
// waiting. It doesn't depend on the host, so every run is the same, and a countdown of five seconds takes no real time.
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
    // The firmware is assumed to be waiting when it reads the time or polls an empty receiver again and again, and does
    // little else. These variables describe the current series of polls.
    uint64_t last_look = 0;
    Nanoseconds series_skipped = 0;
    Nanoseconds last_look_for_input = 0;  // `skipped` at the last poll for input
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

  // Called when the firmware reads the time, or polls for input that isn't there. Skips some time: little at first, but
  // the steps grow with the time already waited, so that a wait ends after some hundred polls and only a few percent
  // late. They must not grow faster: firmware that processes 256 buffered characters polls for more input after each
  // one, but isn't waiting. When the firmware reads the time after a poll for input, the steps start small again,
  // because Usart::note_look() assumes that the firmware does other work if much time passes between two polls for
  // input.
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

  // Called when something has happened that the firmware may have been waiting for: the next wait starts with small
  // steps.
  void end_of_wait() { state.series_skipped = 0; }

  // Sets a function that is called at every step of a wait, for example to check time limits.
  void set_waiting(std::function<void()> waiting) { waiting_ = std::move(waiting); }

  // For events that are due at some time, such as a watchdog reset. `ring` handles the events that are due, and returns
  // when to call it again. Code that changes this time calls alarm_changed(). The time is checked once per millisecond,
  // and after each step of a wait.
  void set_alarm(std::function<Nanoseconds()> ring) { ring_ = std::move(ring); }
  void alarm_changed() { alarm_ = 0; }
  void look_at_alarm() {
    if (ring_ && now() >= alarm_) alarm_ = ring_();
  }

  // Makes waiting take real time while a live partner (a person at the terminal, a program at a pipe) may send input.
  // `partner` is given the time to wait, and sleeps that long or until there is input. It returns false if the partner
  // is gone.
  void set_partner(std::function<bool(Nanoseconds ahead)> partner) {
    partner_ = std::move(partner);
    wall_start_ = std::chrono::steady_clock::now() - std::chrono::nanoseconds(state.instructions + state.skipped);
  }

 private:
  static constexpr Nanoseconds kLongestStep = 10 * kMillisecond;  // so that the firmware's periodic work isn't skipped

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
  Nanoseconds last_skip_ = 0;  // wall clock time of the last step
  std::chrono::steady_clock::time_point wall_start_ = std::chrono::steady_clock::now();
  std::function<bool(Nanoseconds)> partner_;
  std::function<void()> waiting_;
  std::function<Nanoseconds()> ring_;
  Nanoseconds alarm_ = 0;
};

}  // namespace tarn::simboard
