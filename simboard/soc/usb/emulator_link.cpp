// See emulator_link.h.
#include "simboard/soc/usb/emulator_link.h"

#include <cerrno>
#include <system_error>
#include <unistd.h>

#include <sys/socket.h>
#include <sys/time.h>

namespace tarn::simboard {

// Connects two processes by a socket pair, of which one end is kept and the other is inherited by
// the child. Input is collected in a buffer until a complete message is there, and what follows it
// stays for the next call. A read that gets nothing for 30 seconds gives up, so a silent emulator
// can't block the program forever.
EmulatorLink::EmulatorLink() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
    throw std::system_error(errno, std::generic_category(), "cannot talk to an emulator");
  ours_ = ends[0], theirs_ = ends[1];
  const timeval patience{30, 0};
  setsockopt(ours_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
}

EmulatorLink::~EmulatorLink() {
  close(ours_);
  handed_over();
}

void EmulatorLink::handed_over() {
  if (theirs_ >= 0) close(theirs_);
  theirs_ = -1;
}

bool EmulatorLink::send(std::string_view text) {
  return ::send(ours_, text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size());
}

std::string EmulatorLink::receive_until(char last, size_t more) {
  for (;;) {
    size_t end = received_.find(last);
    // The extra characters must have arrived too: for '#' and 2, "+$OK#9" is still incomplete, and
    // "+$OK#9a" is returned whole.
    if (end != received_.npos && received_.size() > end + more) {
      std::string text = received_.substr(0, end + more + 1);
      received_.erase(0, text.size());
      return text;
    }
    char buffer[4096];
    ssize_t size = recv(ours_, buffer, sizeof buffer, 0);
    if (size <= 0) return {};
    received_.append(buffer, size_t(size));
  }
}

}  // namespace tarn::simboard
