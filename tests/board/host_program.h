// A program of the host at the other end of the serial cable, on a pseudo terminal.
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
  // Throws when it cannot be started. A program that takes longer than `patience` is ended.
  explicit HostProgram(std::vector<std::string> arguments, std::chrono::seconds patience = std::chrono::seconds(60));
  ~HostProgram() override;

  bool has_byte() override;
  uint8_t take_byte() override { return input_[next_++]; }
  void put_byte(uint8_t byte) override;

  bool ended();
  bool finished();    // ended, and everything it has sent was taken
  int exit_status();  // of the ended program; 128 + signal when it was ended by one
  // Gives the program real time, until it sends something. False when there is nobody left to wait for.
  bool wait(simboard::Nanoseconds ahead);

 private:
  void fill();
  void flush();

  pid_t process_ = -1;
  int terminal_ = -1;
  int program_side_ = -1;  // kept open: a line that nobody has opened yet is silent, not broken
  int status_ = -1;
  std::chrono::steady_clock::time_point deadline_;
  std::array<uint8_t, 4096> input_;
  size_t next_ = 0, count_ = 0;
  unsigned looks_ = 0;
  std::string output_;
};

}  // namespace tarn
