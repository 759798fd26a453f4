// A TFTP server that follows the standards and puts up with lost frames, which the one in the board's own network does
// not: it sends the window behind the last acknowledgement, as often as that comes.
#pragma once

#include <algorithm>
#include <map>
#include <string>

#include "simboard/media/network.h"

namespace tarn {

// Answers the board's frames one at a time, building whole Ethernet frames as strings. ARP
// questions are turned round; from a UDP datagram, answer() takes the TFTP message and passes a
// read request to open() and an acknowledgement to window_behind(), which both wrap their messages
// with datagram(). The members hold the state of one transfer, and answer() stores the board's
// addresses before datagram() needs them. A request must come before an acknowledgement, since
// window_behind() reads through file_.
class FileServer : public simboard::ScriptedNetwork {
 public:
  // At 10.0.2.2.
  explicit FileServer(std::map<std::string, std::string> files)
      : ScriptedNetwork([this](const simboard::Frame &frame) { return answer(frame); }), files_(std::move(files)) {}

 private:
  using Frame = simboard::Frame;
  // Offsets into a frame: 14 bytes of Ethernet header, 20 of IP header without options and 8 of
  // UDP header, so 14 + 20 = 34 and 34 + 8 = 42.
  static constexpr size_t kNetworkType = 12, kIp = 14, kUdp = 34, kTftp = 42;

  static unsigned word(const std::string &text, size_t at) {
    return unsigned(uint8_t(text[at]) << 8 | uint8_t(text[at + 1]));
  }
  static std::string word(size_t value) { return {char(value >> 8), char(value)}; }
  static Frame frame_of(const std::string &text) {
    auto bytes = std::as_bytes(std::span(text));
    return {bytes.begin(), bytes.end()};
  }

  std::vector<Frame> answer(const Frame &frame) {
    std::string asked(reinterpret_cast<const char *>(frame.data()), frame.size());
    const std::string board = asked.substr(6, 6);
    if (word(asked, kNetworkType) == 0x0806)  // the question, turned round
      return {frame_of(board + kMac + asked.substr(12, 9) + '\2' + kMac + kAddress + asked.substr(22, 10))};
    if (asked[kIp + 9] != 17) return {};
    // The UDP length includes its own 8-byte header. Using it drops any padding behind a short
    // message.
    const std::string message = asked.substr(kTftp, word(asked, kUdp + 4) - 8);
    header_ = board + kMac + word(0x0800);
    board_address_ = asked.substr(26, 4);
    board_port_ = asked.substr(kUdp, 2);
    if (word(message, 0) == 1) return {open(message.substr(2))};
    return word(message, 0) == 4 ? window_behind(word(message, 2)) : std::vector<Frame>{};
  }

  Frame open(const std::string &request) {
    file_ = &files_.at(request.c_str());
    acknowledged_ = 0;
    std::string options;
    for (auto [name, value] : {std::pair{"blksize", &block_size_}, {"windowsize", &window_}})
      if (size_t at = request.find(std::string(name) + '\0'); at != request.npos) {
        std::string text = request.c_str() + at + strlen(name) + 1;
        *value = std::stoul(text);
        options += name + std::string(1, '\0') + text + '\0';
      }
    return datagram(word(6) + options);
  }

  std::vector<Frame> window_behind(unsigned block) {
    // After block 65535, an acknowledgement of 3 is a difference of 4 as int16_t, so the count
    // becomes 65539. An older number moves it back.
    acknowledged_ += size_t(int16_t(block - acknowledged_));  // it only tells the low 16 bits
    std::vector<Frame> blocks;
    // The <= yields an empty last block if the size is a multiple of the block size: 1024 bytes in
    // blocks of 512 need a third one to end the transfer.
    for (size_t i = acknowledged_; i < acknowledged_ + window_ && i * block_size_ <= file_->size(); i++)
      blocks.push_back(datagram(word(3) + word(i + 1) + file_->substr(i * block_size_, block_size_)));
    return blocks;
  }

  Frame datagram(const std::string &message) const {
    std::string ip = std::string("\x45\0", 2) + word(28 + message.size()) + std::string("\0\0\0\0\x40\x11\0\0", 8) +
                     kAddress + board_address_;
    // The header's own checksum field is still zero here, as the sum requires.
    unsigned sum = 0;
    for (size_t i = 0; i < ip.size(); i += 2) sum += word(ip, i);
    while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
    ip.replace(10, 2, word(~sum & 0xffff));
    // A UDP checksum of zero means that none was computed.
    return frame_of(header_ + ip + word(3000) + board_port_ + word(8 + message.size()) + word(0) + message);
  }

  const std::string kMac = std::string("\x52\x55\x0a\0\2\2", 6), kAddress = std::string("\x0a\0\2\2", 4);
  const std::map<std::string, std::string> files_;
  const std::string *file_ = nullptr;
  size_t block_size_ = 512, window_ = 1, acknowledged_ = 0;
  std::string header_, board_address_, board_port_;
};

}  // namespace tarn
