// What an Ethernet port can be plugged into. Frames are complete, from the destination address to the end of the
// payload, but have no checksum.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "simboard/clock.h"

namespace tarn::simboard {

using Frame = std::vector<std::byte>;

class Network {
 public:
  static constexpr Nanoseconds kNever = ~Nanoseconds(0);

  virtual ~Network() = default;
  virtual void send(const Frame &frame, Nanoseconds now) = 0;  // from the board
  virtual std::optional<Frame> receive(Nanoseconds now) = 0;   // the next one that has reached the board
  virtual Nanoseconds next_frame_at(Nanoseconds now) = 0;      // when to call receive() again
  // The board was reset, or went back to a saved state: what was on its way is lost.
  virtual void restart() {}
};

// Frames on their way, in the order of their arrival.
class FramesUnderway {
 public:
  void add(Frame frame, Nanoseconds arrival) { frames_.emplace(arrival, std::move(frame)); }
  std::optional<Frame> take(Nanoseconds now) {
    if (frames_.empty() || frames_.begin()->first > now) return std::nullopt;
    return std::move(frames_.extract(frames_.begin()).mapped());
  }
  Nanoseconds next() const { return frames_.empty() ? Network::kNever : frames_.begin()->first; }
  void clear() { frames_.clear(); }

 private:
  std::multimap<Nanoseconds, Frame> frames_;
};

// A network defined by a function, which returns the replies to each frame. They arrive a microsecond later. Tests can
// also add frames to `underway`.
class ScriptedNetwork : public Network {
 public:
  using Answer = std::function<std::vector<Frame>(const Frame &)>;
  explicit ScriptedNetwork(Answer answer = {}) : answer_(std::move(answer)) {}

  void send(const Frame &frame, Nanoseconds now) override {
    if (!answer_) return;
    for (Frame &reply : answer_(frame)) underway.add(std::move(reply), now + kMicrosecond);
  }
  std::optional<Frame> receive(Nanoseconds now) override { return underway.take(now); }
  Nanoseconds next_frame_at(Nanoseconds) override { return underway.next(); }
  void restart() override { underway.clear(); }

  FramesUnderway underway;

 private:
  Answer answer_;
};

// A cable that loses, repeats, delays or damages frames. `disturb` is given each frame with its direction and its
// number in that direction, and returns what arrives and after which delay.
class DisturbedNetwork : public Network {
 public:
  enum class Direction { kToBoard, kFromBoard };
  struct Arrival {
    Frame frame;
    Nanoseconds delay = 0;
  };
  using Disturb = std::function<std::vector<Arrival>(Direction, uint64_t number, const Frame &)>;

  DisturbedNetwork(std::shared_ptr<Network> end, Disturb disturb)
      : end_(std::move(end)), disturb_(std::move(disturb)) {}

  void send(const Frame &frame, Nanoseconds now) override {
    pass(Direction::kFromBoard, from_board_++, frame, now, outgoing_);
    forward(now);
  }
  std::optional<Frame> receive(Nanoseconds now) override {
    forward(now);
    while (std::optional<Frame> frame = end_->receive(now))
      pass(Direction::kToBoard, to_board_++, *frame, now, incoming_);
    return incoming_.take(now);
  }
  Nanoseconds next_frame_at(Nanoseconds now) override {
    return std::min({end_->next_frame_at(now), incoming_.next(), outgoing_.next()});
  }
  void restart() override {
    incoming_.clear(), outgoing_.clear();
    end_->restart();
  }

 private:
  void pass(Direction direction, uint64_t number, const Frame &frame, Nanoseconds now, FramesUnderway &underway) {
    for (Arrival &arrival : disturb_(direction, number, frame))
      underway.add(std::move(arrival.frame), now + arrival.delay);
  }
  void forward(Nanoseconds now) {
    while (std::optional<Frame> frame = outgoing_.take(now)) end_->send(*frame, now);
  }

  std::shared_ptr<Network> end_;
  Disturb disturb_;
  uint64_t to_board_ = 0, from_board_ = 0;
  FramesUnderway incoming_, outgoing_;
};

}  // namespace tarn::simboard
