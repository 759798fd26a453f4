// A TAP device of this machine as the other end of the cable: real networks, in real time.
#pragma once

#include <string>

#include "simboard/media/network/network.h"

namespace tarn::simboard {

class TapNetwork : public Network {
 public:
  explicit TapNetwork(const std::string &name);
  ~TapNetwork() override;

  void send(const Frame &frame, Nanoseconds now) override;
  std::optional<Frame> receive(Nanoseconds now) override;
  Nanoseconds next_frame_at(Nanoseconds now) override { return now + 20 * kMicrosecond; }

 private:
  int device_;
};

}  // namespace tarn::simboard
