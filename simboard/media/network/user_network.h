// The small network that the board's port is plugged into by default: a router with a DHCP and a TFTP server, inside
// this process and on the board's clock. If the board follows the wall clock, it can also reach the host's network.
//
//   10.0.2.0/24, router and servers 10.0.2.2, the board 10.0.2.15
#pragma once

#include <filesystem>
#include <string>

#include "simboard/media/network/network.h"

struct Slirp;

namespace tarn::simboard {

class UserNetwork : public Network {
 public:
  struct Settings {
    std::filesystem::path tftp_folder;  // served to the board; empty: no files
    std::string boot_file;              // offered by the DHCP server
  };
  explicit UserNetwork(Settings settings = {}) : settings_(std::move(settings)) {}
  ~UserNetwork() override { restart(); }

  void send(const Frame &frame, Nanoseconds now) override;
  std::optional<Frame> receive(Nanoseconds now) override;
  Nanoseconds next_frame_at(Nanoseconds now) override;
  void restart() override;

 private:
  struct Callbacks;
  void start();
  void poll(Nanoseconds now);

  const Settings settings_;
  ::Slirp *slirp_ = nullptr;  // from the first frame on
  Nanoseconds now_ = 0, next_poll_ = 0;
  FramesUnderway underway_;
};

}  // namespace tarn::simboard
