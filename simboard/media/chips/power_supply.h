// The power supply of all storage media. It can fail in the middle of a write, as on a real board.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <utility>

namespace tarn::simboard {

class PowerSupply {
 public:
  struct State {
    static constexpr uint64_t kNever = std::numeric_limits<uint64_t>::max();
    uint64_t writes_left = kNever;
    uint64_t writes = 0;  // over all media since power-on
    bool cut = false;
  };
  State state;

  // Cuts the power right after the n-th block, page or word written from now on, or at once for 0.
  void cut_after(uint64_t writes) {
    state.writes_left = writes;
    if (!writes) cut();
  }
  bool is_cut() const { return state.cut; }
  void power_on() { state = {}; }

  // Sets a function that is called when the power is cut.
  void set_cut_handler(std::function<void()> handler) { on_cut_ = std::move(handler); }

  // Called by a medium before it changes the next block, page or word. Returns false if there is no power to do so.
  bool allows_write() {
    if (state.cut) return false;
    state.writes++;
    if (state.writes_left != State::kNever && --state.writes_left == 0) cut();
    return true;
  }

 private:
  void cut() {
    state.cut = true;
    if (on_cut_) on_cut_();
  }

  std::function<void()> on_cut_;
};

}  // namespace tarn::simboard
