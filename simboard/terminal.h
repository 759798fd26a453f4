// The program's standard input and output as the cable to the board's console.
#pragma once

#include <functional>
#include <string>

#include "simboard/clock.h"
#include "simboard/soc/buses/usart.h"

namespace tarn::simboard {

class Terminal : public SerialPeer {
 public:
  static constexpr char kLeaveKey = 0x1d;  // Ctrl-]

  // Puts the terminal into raw mode. Its original mode is restored whenever the program ends, even by a signal.
  Terminal();
  ~Terminal() override;

  bool has_byte() override;
  uint8_t take_byte() override;
  void put_byte(uint8_t byte) override;

  bool interactive() const { return interactive_; }
  uint8_t next_byte() const { return uint8_t(input_[next_]); }  // after has_byte()

  void flush();
  // Checks for the leave key even while the firmware is busy and reads no input.
  void look_for_leave_key() {
    if (interactive_) fill(0);
  }
  bool at_end() const { return ended_ && next_ == input_.size(); }
  bool left() const { return left_; }
  bool output_failed() const { return output_failed_; }

  // Waits for input until the wall clock has caught up with the board.
  void wait(Nanoseconds ahead);

 private:
  bool fill(int timeout_ms);

  const bool interactive_;
  std::string input_;
  size_t next_ = 0;
  std::string output_;
  bool ended_ = false, left_ = false, output_failed_ = false;
};

}  // namespace tarn::simboard
