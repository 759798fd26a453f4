// One end of a socket whose other end an emulator inherits when it is started.
#pragma once

#include <string>
#include <string_view>

namespace tarn::simboard {

class EmulatorLink {
 public:
  EmulatorLink();
  ~EmulatorLink();
  EmulatorLink(const EmulatorLink &) = delete;
  EmulatorLink &operator=(const EmulatorLink &) = delete;

  int their_end() const { return theirs_; }
  void handed_over();  // the emulator has its end

  bool send(std::string_view text);
  // Up to and with a character and `more` others behind it; empty when the emulator is gone or silent.
  std::string receive_until(char last, size_t more = 0);

 private:
  int ours_, theirs_;
  std::string received_;
};

}  // namespace tarn::simboard
