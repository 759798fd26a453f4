// See tap_network.h.
#include "simboard/media/network/tap_network.h"

#include <cstring>
#include <errno.h>
#include <fcntl.h>
#include <stdexcept>
#include <unistd.h>

#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>

namespace tarn::simboard {

TapNetwork::TapNetwork(const std::string &name) {
  // For root, a missing device would be created, and connected to nothing.
  if (!if_nametoindex(name.c_str())) throw std::runtime_error("there is no network device " + name);
  device_ = open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
  ifreq request{};
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  name.copy(request.ifr_name, sizeof request.ifr_name - 1);
  if (device_ >= 0 && ioctl(device_, TUNSETIFF, &request) >= 0) return;
  std::string reason = strerror(errno);
  if (device_ >= 0) close(device_);
  throw std::runtime_error("cannot use the TAP device " + name + ": " + reason);
}

TapNetwork::~TapNetwork() { close(device_); }

// A frame that the device doesn't accept is lost, as on any cable.
void TapNetwork::send(const Frame &frame, Nanoseconds) {
  if (write(device_, frame.data(), frame.size()) < 0) return;
}

std::optional<Frame> TapNetwork::receive(Nanoseconds) {
  Frame frame(2048);
  ssize_t size = read(device_, frame.data(), frame.size());
  if (size <= 0) return std::nullopt;
  frame.resize(size_t(size));
  return frame;
}

}  // namespace tarn::simboard
