// A cable that records the frames in both directions to a file for tshark and similar tools, with the board's time.
#pragma once

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "simboard/media/network/network.h"

namespace tarn::simboard {

// Passes frames between the board and the network behind it, and appends a copy of each one to a
// pcap file. Outgoing frames are recorded before they are forwarded, incoming ones when the board
// takes them, so the file follows the order that the board sees.
class RecordedNetwork : public Network {
 public:
  RecordedNetwork(std::shared_ptr<Network> end, const std::filesystem::path &path)
      : end_(std::move(end)), file_(path, std::ios::binary | std::ios::trunc) {
    constexpr uint32_t kNanosecondFormat = 0xa1b23c4d, kVersion = 4 << 16 | 2, kLongestFrame = 65535, kEthernet = 1;
    // The words are written in the machine's own byte order, which readers detect from the first
    // one. On a little-endian machine, 4 << 16 | 2 stores major version 2 before minor version 4.
    put({kNanosecondFormat, kVersion, 0, 0, kLongestFrame, kEthernet});
    if (!file_) throw std::runtime_error("cannot write " + path.string());
  }

  void send(const Frame &frame, Nanoseconds now) override {
    record(frame, now);
    end_->send(frame, now);
  }
  std::optional<Frame> receive(Nanoseconds now) override {
    std::optional<Frame> frame = end_->receive(now);
    if (frame) record(*frame, now);
    return frame;
  }
  Nanoseconds next_frame_at(Nanoseconds now) override { return end_->next_frame_at(now); }
  void restart() override { end_->restart(); }

 private:
  void put(std::initializer_list<uint32_t> words) {
    file_.write(reinterpret_cast<const char *>(words.begin()), std::streamsize(words.size() * sizeof(uint32_t)));
  }
  void record(const Frame &frame, Nanoseconds now) {
    uint32_t size = uint32_t(frame.size());
    // The size appears twice, as the captured and the original length, because frames are never
    // cut.
    put({uint32_t(now / kSecond), uint32_t(now % kSecond), size, size});
    // Flushed after each frame, so that the file is usable while the simulation still runs.
    file_.write(reinterpret_cast<const char *>(frame.data()), std::streamsize(size)).flush();
  }

  std::shared_ptr<Network> end_;
  std::ofstream file_;
};

}  // namespace tarn::simboard
