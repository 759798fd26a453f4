// A program on the host that is connected to the board's console by a pseudo terminal.
#pragma once

#include <array>
#include <chrono>
#include <string>
#include <sys/types.h>
#include <vector>

#include "simboard/soc/buses/usart.h"

namespace tarn {

class HostProgram : public simboard::SerialPeer {
 public:
  // A program that runs longer than `patience` is killed. If there is no such program, exit_status() is 127.
  explicit HostProgram(std::vector<std::string> arguments, std::chrono::seconds patience = std::chrono::seconds(60));
  ~HostProgram() override;

  bool has_byte() override;
  uint8_t take_byte() override { return input_[next_++]; }
  void put_byte(uint8_t byte) override;

  bool ended();
  bool finished();    // ended, and all its output was taken
  int exit_status();  // 128 + signal if a signal has ended it
  // Waits in real time, at most `ahead`, until the program sends something. Returns false if it has ended.
  bool wait(simboard::Nanoseconds ahead);

 private:
  void fill();
  void flush();

  pid_t process_ = -1;
  int terminal_ = -1;
  // Kept open: otherwise, reading terminal_ would fail until the program has opened its end.
  int program_side_ = -1;
  int status_ = -1;
  std::chrono::steady_clock::time_point deadline_;
  std::array<uint8_t, 4096> input_;
  size_t next_ = 0, count_ = 0;
  std::string output_;
};

}  // namespace tarn
