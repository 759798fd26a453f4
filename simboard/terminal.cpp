// See terminal.h.
#include "simboard/terminal.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

namespace tarn::simboard {

namespace {

// Carries bytes between the program's standard streams and the emulated serial port. fill() reads
// input into a buffer that has_byte() and take_byte() drain, while put_byte() gathers output until
// flush() writes it. An interactive terminal runs in raw mode, and the destructor, the exit
// handler and the signal handler restore it through give_back().
termios original_mode;
volatile sig_atomic_t raw = 0;

void give_back() {
  if (!raw) return;
  // Cleared first, so that the exit handler does nothing after the destructor has restored the
  // mode.
  raw = 0;
  tcsetattr(STDIN_FILENO, TCSANOW, &original_mode);
}

void give_back_and_die(int signal) {
  give_back();
  // With the default action back, the raised signal ends the program, and the parent process sees
  // the true cause.
  std::signal(signal, SIG_DFL);
  raise(signal);
}

void take_raw() {
  if (tcgetattr(STDIN_FILENO, &original_mode) != 0) return;
  for (int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGABRT, SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGALRM, SIGXCPU})
    std::signal(signal, give_back_and_die);
  atexit(give_back);
  termios mode = original_mode;
  cfmakeraw(&mode);
  // Set before the mode changes, so that a signal arriving in between still restores the terminal.
  raw = 1;
  tcsetattr(STDIN_FILENO, TCSANOW, &mode);
}

}  // namespace

Terminal::Terminal() : interactive_(isatty(STDIN_FILENO)) {
  std::signal(SIGPIPE, SIG_IGN);
  if (interactive_) take_raw();
}

Terminal::~Terminal() {
  flush();
  give_back();
}

bool Terminal::fill(int timeout_ms) {
  if (ended_) return false;
  pollfd input{STDIN_FILENO, POLLIN, 0};
  if (poll(&input, 1, timeout_ms) <= 0) return false;
  char bytes[4096];
  ssize_t got = read(STDIN_FILENO, bytes, sizeof bytes);
  if (got < 0 && (errno == EINTR || errno == EAGAIN)) return false;
  if (got <= 0) {
    ended_ = true;
    return false;
  }
  input_.erase(0, next_);
  next_ = 0;
  input_.append(bytes, size_t(got));
  if (size_t leave = input_.find(kLeaveKey); interactive_ && leave != input_.npos) {
    left_ = true;
    // Bytes before the leave key can still be taken; those after it are dropped.
    input_.erase(leave);
  }
  return !input_.empty();
}

bool Terminal::has_byte() {
  if (next_ < input_.size()) return true;
  // The firmware has used up its input, so a prompt it printed must appear now, not once 4096
  // bytes have gathered.
  flush();
  input_.clear();
  next_ = 0;
  return fill(0);
}

// Requires that has_byte() has just returned true; the index isn't checked.
uint8_t Terminal::take_byte() { return uint8_t(input_[next_++]); }

void Terminal::put_byte(uint8_t byte) {
  output_.push_back(char(byte));
  if (output_.size() >= 4096) flush();
}

void Terminal::flush() {
  size_t done = 0;
  while (done < output_.size() && !output_failed_) {
    ssize_t written = write(STDOUT_FILENO, output_.data() + done, output_.size() - done);
    if (written > 0) {
      done += size_t(written);
    } else if (errno == EAGAIN) {
      pollfd out{STDOUT_FILENO, POLLOUT, 0};
      poll(&out, 1, -1);
    } else if (errno != EINTR) {
      output_failed_ = true;
    }
  }
  output_.clear();
}

void Terminal::wait(Nanoseconds ahead) {
  flush();
  if (ended_ || left_ || next_ < input_.size()) return;
  // Less than a millisecond would round to 0 and make poll() return at once: 2.7 ms waits 2, 0.4
  // ms waits 1.
  fill(int(std::max<Nanoseconds>(ahead / kMillisecond, 1)));
}

}  // namespace tarn::simboard
