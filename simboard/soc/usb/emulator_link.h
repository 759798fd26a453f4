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
  void handed_over();  // closes our copy of `their_end`, once the emulator has it

  bool send(std::string_view text);
  // Returns the input up to and including `last` and `more` characters after it; empty if the emulator is gone or
  // silent.
  std::string receive_until(char last, size_t more = 0);

 private:
  int ours_, theirs_;
  std::string received_;
};

}  // namespace tarn::simboard
