// A host on the board's network, for unit tests and board tests: makes and reads frames as the standards define them,
// and has a TFTP server.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace tarn::wire {

using Octets = std::vector<uint8_t>;

inline Octets operator+(Octets a, const Octets &b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
inline Octets big16(unsigned value) { return {uint8_t(value >> 8), uint8_t(value)}; }
inline Octets big32(uint32_t value) { return big16(value >> 16) + big16(value & 0xffff); }
inline Octets text(const std::string &value) { return Octets(value.c_str(), value.c_str() + value.size() + 1); }
inline unsigned big16_at(const Octets &bytes, size_t offset) {
  return unsigned(bytes.at(offset) << 8 | bytes.at(offset + 1));
}
inline uint32_t big32_at(const Octets &bytes, size_t offset) {
  return big16_at(bytes, offset) << 16 | big16_at(bytes, offset + 2);
}
inline Octets part(const Octets &bytes, size_t from, size_t size) {
  return Octets(bytes.begin() + long(from), bytes.begin() + long(from + size));
}

constexpr uint32_t ip(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
  return uint32_t(a) << 24 | uint32_t(b) << 16 | uint32_t(c) << 8 | d;
}

inline unsigned checksum(const Octets &bytes) {
  unsigned sum = 0;
  for (size_t i = 0; i < bytes.size(); i++) sum += i % 2 ? bytes[i] : unsigned(bytes[i] << 8);
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return ~sum & 0xffff;
}

struct Host {
  Octets mac;
  uint32_t address;

  Octets ethernet(const Octets &to, unsigned type, const Octets &payload) const {
    return to + mac + big16(type) + payload;
  }
  Octets arp(unsigned operation, const Host &to) const {
    return ethernet(
        to.mac, 0x0806,
        big16(1) + big16(0x800) + Octets{6, 4} + big16(operation) + mac + big32(address) + to.mac + big32(to.address));
  }
  Octets ipv4(const Host &to, uint8_t protocol, const Octets &payload) const {
    Octets header = Octets{0x45, 0} + big16(unsigned(20 + payload.size())) + Octets{0, 1, 0, 0, 64, protocol, 0, 0} +
                    big32(address) + big32(to.address);
    unsigned sum = checksum(header);
    header[10] = uint8_t(sum >> 8);
    header[11] = uint8_t(sum);
    return ethernet(to.mac, 0x0800, header + payload);
  }
  Octets udp(const Host &to, unsigned from_port, unsigned to_port, const Octets &payload) const {
    return ipv4(to, 17,
                big16(from_port) + big16(to_port) + big16(unsigned(8 + payload.size())) + Octets{0, 0} + payload);
  }
};

// Returns the sender if the frame is an ARP request for this address.
inline std::optional<Host> asks_for(const Octets &frame, uint32_t address) {
  if (big16_at(frame, 12) != 0x0806 || big16_at(frame, 20) != 1 || big32_at(frame, 38) != address) return std::nullopt;
  return Host{part(frame, 22, 6), big32_at(frame, 28)};
}

struct Datagram {
  Host from, to;
  unsigned from_port, to_port;
  Octets payload;
};
inline std::optional<Datagram> datagram_in(const Octets &frame) {
  if (frame.size() < 42 || big16_at(frame, 12) != 0x0800 || frame[23] != 17) return std::nullopt;
  return Datagram{{part(frame, 6, 6), big32_at(frame, 26)},
                  {part(frame, 0, 6), big32_at(frame, 30)},
                  big16_at(frame, 34),
                  big16_at(frame, 36),
                  part(frame, 42, big16_at(frame, 38) - 8)};
}

// Sends the next window of blocks after each acknowledgement, but never repeats blocks by itself.
struct TftpServer {
  Octets file;
  size_t block_size = 512, window = 1;
  Octets option_reply;  // empty: options are ignored
  std::vector<unsigned> acknowledged;
  std::vector<std::string> request;
  Octets error;  // the client's error message
  std::function<void(unsigned port, Octets message)> send;
  unsigned port = 3000;

  void receive(const Datagram &datagram) {
    const Octets &message = datagram.payload;
    switch (big16_at(message, 0)) {
      case 1:
        request.clear();
        last_ = 0;
        for (auto at = message.begin() + 2; at < message.end(); at += long(request.back().size()) + 1)
          request.push_back(reinterpret_cast<const char *>(&*at));
        if (option_reply.empty()) return send_window(0);
        return send(port, big16(6) + option_reply);
      case 4: acknowledged.push_back(big16_at(message, 2)); return send_window(acknowledged.back());
      case 5: error = message; return;
    }
  }
  void send_window(unsigned behind) {
    last_ += size_t(int16_t(behind - last_));  // acknowledgements have only 16 bits
    size_t first = last_;
    for (size_t i = 0; i < window; i++) {
      size_t start = (first + i) * block_size;
      if (start > file.size()) return;
      size_t size = std::min(block_size, file.size() - start);
      send(port, big16(3) + big16(unsigned(first + i + 1) & 0xffff) +
                     Octets(file.begin() + long(start), file.begin() + long(start + size)));
    }
  }

 private:
  size_t last_ = 0;
};

}  // namespace tarn::wire
