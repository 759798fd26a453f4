// See user_network.h.
#include "simboard/media/network/user_network.h"

#include <cstdlib>
#include <poll.h>
#include <stdexcept>

#include <arpa/inet.h>
#include <slirp/libslirp.h>

namespace tarn::simboard {

namespace {

// Runs libslirp as the other end of the cable. The first frame from the board creates its
// instance, and a restart destroys it. Both send() and poll() store the board's time in now_,
// which serves as libslirp's clock and dates the packets that it hands back through send_packet().
// These wait in underway_ until receive() takes them. The host's sockets are polled from send()
// and receive(), without ever blocking.
constexpr Nanoseconds kCable = kMicrosecond;  // from one end to the other
// How often the sockets to the host's network are polled.
constexpr Nanoseconds kPollInterval = 10 * kMillisecond;

in_addr address(const char *text) {
  in_addr result{};
  inet_pton(AF_INET, text, &result);
  return result;
}

}  // namespace

struct UserNetwork::Callbacks {
  static UserNetwork &network(void *self) { return *static_cast<UserNetwork *>(self); }

  // Called by libslirp from within slirp_input() or a poll. The data is copied because it belongs
  // to libslirp. Returning the full size reports the packet as accepted.
  static ssize_t send_packet(const void *data, size_t size, void *self) {
    auto *bytes = static_cast<const std::byte *>(data);
    network(self).underway_.add(Frame(bytes, bytes + size), network(self).now_ + kCable);
    return ssize_t(size);
  }
  static int64_t clock(void *self) { return int64_t(network(self).now_); }
  // Timers are only needed for IPv6, which this network doesn't support.
  static void *new_timer(SlirpTimerCb, void *, void *self) { return self; }

  // Static, because libslirp keeps the pointer to this table. Registering descriptors needs no
  // action, since poll() collects the list of sockets anew each time.
  static constexpr SlirpCb kTable = {
      .send_packet = send_packet,
      .guest_error = [](const char *, void *) {},
      .clock_get_ns = clock,
      .timer_new = new_timer,
      .timer_free = [](void *, void *) {},
      .timer_mod = [](void *, int64_t, void *) {},
      .register_poll_fd = [](int, void *) {},
      .unregister_poll_fd = [](int, void *) {},
      .notify = [](void *) {},
      .init_completed = nullptr,
      .timer_new_opaque = nullptr,
  };
};

void UserNetwork::start() {
  SlirpConfig config{};
  config.version = 1;
  config.in_enabled = true;
  config.vnetwork = address("10.0.2.0");
  config.vnetmask = address("255.255.255.0");
  config.vhost = address("10.0.2.2");
  config.vdhcp_start = address("10.0.2.15");
  config.vnameserver = address("10.0.2.3");
  // Without a path, the server would deny access, instead of reporting that the file doesn't exist.
  std::string folder = settings_.tftp_folder.empty() ? "/dev/null" : settings_.tftp_folder;
  // The configuration only holds a pointer, so `folder` must live until slirp_new() has returned.
  config.tftp_path = folder.c_str();
  if (!settings_.boot_file.empty()) config.bootfile = settings_.boot_file.c_str();
  slirp_ = slirp_new(&config, &Callbacks::kTable, this);
  if (!slirp_) throw std::runtime_error("cannot start the board's network");
}

void UserNetwork::restart() {
  underway_.clear();
  // The next frame from the board starts a new instance, without the old connections.
  if (slirp_) slirp_cleanup(std::exchange(slirp_, nullptr));
}

void UserNetwork::poll(Nanoseconds now) {
  // Set before libslirp is called, since it may ask for the time or send packets during the poll.
  now_ = now;
  next_poll_ = now + kPollInterval;
  std::vector<pollfd> sockets;
  uint32_t timeout = 0;
  slirp_pollfds_fill(
      slirp_, &timeout,
      [](int fd, int events, void *opaque) {
        auto &list = *static_cast<std::vector<pollfd> *>(opaque);
        short wanted = short((events & SLIRP_POLL_IN ? POLLIN : 0) | (events & SLIRP_POLL_OUT ? POLLOUT : 0) |
                             (events & SLIRP_POLL_PRI ? POLLPRI : 0));
        list.push_back({fd, wanted, 0});
        // libslirp keeps this index and passes it to the second callback below to get the socket's
        // results.
        return int(list.size()) - 1;
      },
      &sockets);
  // A timeout of 0 keeps the simulation from waiting. Even without sockets, slirp_pollfds_poll()
  // must run, as it also handles libslirp's TCP timeouts.
  int result = sockets.empty() ? 0 : ::poll(sockets.data(), sockets.size(), 0);
  slirp_pollfds_poll(
      slirp_, result < 0,
      [](int index, void *opaque) {
        short got = (*static_cast<std::vector<pollfd> *>(opaque))[size_t(index)].revents;
        return (got & POLLIN ? SLIRP_POLL_IN : 0) | (got & POLLOUT ? SLIRP_POLL_OUT : 0) |
               (got & POLLPRI ? SLIRP_POLL_PRI : 0) | (got & POLLERR ? SLIRP_POLL_ERR : 0) |
               (got & POLLHUP ? SLIRP_POLL_HUP : 0);
      },
      &sockets);
}

void UserNetwork::send(const Frame &frame, Nanoseconds now) {
  if (!slirp_) start();
  if (now >= next_poll_) poll(now);
  now_ = now;
  slirp_input(slirp_, reinterpret_cast<const uint8_t *>(frame.data()), int(frame.size()));
}

std::optional<Frame> UserNetwork::receive(Nanoseconds now) {
  if (slirp_ && now >= next_poll_) poll(now);
  return underway_.take(now);
}

Nanoseconds UserNetwork::next_frame_at(Nanoseconds) {
  // For example, a poll at 30 ms sets next_poll_ to 40 ms. If it produces a packet, that one is
  // due at 30.001 ms and wins.
  return slirp_ ? std::min(next_poll_, underway_.next()) : underway_.next();
}

}  // namespace tarn::simboard
