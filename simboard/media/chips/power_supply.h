// The supply of everything that stores data. It can fail in the middle of a write, as it does on people's boards.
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

  // The power goes right behind the n-th block, page or word written from now on.
  void cut_after(uint64_t writes) {
    state.writes_left = writes;
    if (!writes) cut();
  }
  bool is_cut() const { return state.cut; }
  void power_on() { state = {}; }

  // Called when the power goes.
  void set_cut_handler(std::function<void()> handler) { on_cut_ = std::move(handler); }

  // A medium asks before it changes its next block, page or word. False: there is no power for it.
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
