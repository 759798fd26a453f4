// A system emulator whose devices are used for the simulated board. We access their registers, share the memory that
// they work on, and control their time: the emulator's processor only runs a loop that takes as long as requested, up
// to a breakpoint.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <sstream>
#include <string>
#include <sys/types.h>
#include <utility>
#include <vector>

#include "simboard/clock.h"
#include "simboard/soc/usb/emulator_link.h"

namespace tarn::simboard {

template <class... Parts>
std::string join(const Parts &...parts) {
  std::ostringstream text;
  (text << ... << parts);
  return text.str();
}

class Emulator {
 public:
  static constexpr uint64_t kRamBase = 0x40000000;

  // If the emulator can't be started, disappears or rejects something, the program ends with a message.
  Emulator(uint64_t ram, const std::vector<std::string> &devices);
  ~Emulator();
  Emulator(const Emulator &) = delete;
  Emulator &operator=(const Emulator &) = delete;

  std::span<std::byte> ram() { return ram_; }
  void pass_time(Nanoseconds time);

  // Registers of the device in a slot; offsets count from the start of its first register block.
  uint32_t read(unsigned slot, uint32_t offset, unsigned width);
  void write(unsigned slot, uint32_t offset, unsigned width, uint32_t value);
  void connect(unsigned slot);  // lets the device answer and reach memory

  using Settings = std::initializer_list<std::pair<const char *, std::string>>;
  static std::string settings(Settings all);  // for `manage`
  void manage(const std::string &what, const std::string &settings = {});

 private:
  void start(const std::vector<std::string> &words, std::span<const int> inherited);
  void end();
  std::string ask(const std::string &command);
  void debug(const std::string &command);
  [[noreturn]] void fail(const std::string &what);

  pid_t process_ = -1;
  int log_ = -1;
  std::span<std::byte> ram_;
  EmulatorLink registers_, devices_, processor_;
};

}  // namespace tarn::simboard
