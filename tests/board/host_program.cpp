/*
 * Runs a host program as a child process behind a pseudo terminal and carries bytes in both
 * directions without blocking on reads or writes. Output is collected and sent in batches, and
 * has_byte and wait send it before they look for new input, so that the program gets a request
 * before its answer is expected. The deadline is enforced only when ended is called, directly or
 * through wait and finished, so a caller has to keep polling.
 */
#include "tests/board/host_program.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <stdexcept>
#include <termios.h>
#include <unistd.h>

#include <pty.h>
#include <sys/wait.h>

namespace tarn {

using simboard::kMillisecond;

HostProgram::HostProgram(std::vector<std::string> arguments, std::chrono::seconds patience)
    : deadline_(std::chrono::steady_clock::now() + patience) {
  char path[64];
  termios raw{};
  cfmakeraw(&raw);
  raw.c_cflag |= CREAD | CLOCAL;
  cfsetspeed(&raw, B115200);
  if (openpty(&terminal_, &program_side_, path, &raw, nullptr) != 0) throw std::runtime_error("no pseudo terminal");
  fcntl(terminal_, F_SETFL, O_NONBLOCK);
  fcntl(terminal_, F_SETFD, FD_CLOEXEC);
  std::vector<char *> argv;
  bool opens_terminal = false;
  for (std::string &argument : arguments) {
    if (size_t at = argument.find("{tty}"); at != std::string::npos) {
      argument.replace(at, 5, path);
      opens_terminal = true;
    }
    // argv points into the strings, so a replacement must be done before the pointer is taken, and
    // the strings must stay unchanged until execvp.
    argv.push_back(argument.data());
  }
  argv.push_back(nullptr);
  process_ = fork();
  if (process_ < 0) throw std::runtime_error("cannot start " + arguments.front());
  if (process_ == 0) {
    setsid();
    int standard = opens_terminal ? open("/dev/null", O_RDWR) : program_side_;
    dup2(standard, STDIN_FILENO);
    dup2(standard, STDOUT_FILENO);
    close(program_side_);
    execvp(argv[0], argv.data());
    _exit(127);
  }
}

HostProgram::~HostProgram() {
  if (!ended()) {
    kill(process_, SIGKILL);
    waitpid(process_, &status_, 0);
  }
  close(program_side_);
  close(terminal_);
}

bool HostProgram::ended() {
  // A status of -1 stands for a running process. The result is kept because waitpid can collect it
  // only once.
  if (status_ != -1) return true;
  if (std::chrono::steady_clock::now() > deadline_) kill(process_, SIGKILL);
  int status;
  if (waitpid(process_, &status, WNOHANG) != process_) return false;
  status_ = status;
  return true;
}

bool HostProgram::finished() {
  if (!ended() || next_ < count_) return false;
  fill();  // the program may have written something just before it ended
  return next_ == count_;
}

int HostProgram::exit_status() { return WIFSIGNALED(status_) ? 128 + WTERMSIG(status_) : WEXITSTATUS(status_); }

void HostProgram::fill() {
  // This overwrites the buffer, so it may only be called once next_ has reached count_.
  ssize_t got = read(terminal_, input_.data(), input_.size());
  next_ = 0;
  count_ = got > 0 ? size_t(got) : 0;
}

bool HostProgram::has_byte() {
  if (next_ < count_) return true;
  flush();
  fill();
  return next_ < count_;
}

void HostProgram::put_byte(uint8_t byte) {
  output_.push_back(char(byte));
  if (output_.size() >= 1024) flush();
}

void HostProgram::flush() {
  if (output_.empty()) return;
  ssize_t written = write(terminal_, output_.data(), output_.size());
  if (written > 0) output_.erase(0, size_t(written));
}

bool HostProgram::wait(simboard::Nanoseconds ahead) {
  flush();
  if (next_ < count_) return true;
  if (ended()) return false;
  pollfd input{terminal_, POLLIN, 0};
  // Nanoseconds become milliseconds, but at least 1, as poll returns at once for 0: 2500000 gives
  // 2, and 300000 gives 1.
  if (poll(&input, 1, int(std::max<simboard::Nanoseconds>(ahead / kMillisecond, 1))) > 0 && (input.revents & POLLIN))
    fill();
  return true;
}

}  // namespace tarn
