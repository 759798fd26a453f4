// A computer that downloads firmware into the board, or reads it back, by the DFU protocol.
#pragma once

#include "tests/board/usb/usb_host.h"

namespace tarn {

// Returns pseudo-random bytes, which can't be right by chance.
inline std::string pattern(size_t size, unsigned seed) {
  std::string data(size, '\0');
  for (char &byte : data) byte = char((seed = seed * 1103515245 + 12345) >> 16);
  return data;
}

struct DfuHost {
  enum Request : uint8_t { kDetach, kDownload, kUpload, kGetStatus, kClearStatus, kGetState, kAbort };
  enum State : int { kIdle = 2, kDownloadIdle = 5, kManifest = 7, kUploadIdle = 9, kError = 10 };
  static constexpr uint16_t kBlock = 4096;

  struct Status {
    int status = -1, state = -1;
    bool operator==(const Status &) const = default;
  };

  explicit DfuHost(BoardOptions options) : session(Session::booted(std::move(options))) {}

  void select(int alternate) { EXPECT_TRUE(host.control(1, 11, uint16_t(alternate), 0).done()) << alternate; }

  UsbHost::Reply ask(Request request, uint16_t value, uint16_t length) {
    return host.control(0xa1, request, value, 0, length);
  }
  UsbHost::Reply tell(Request request, uint16_t value = 0, std::string_view data = {}) {
    return host.control(0x21, request, value, 0, 0, data);
  }
  Status status() {
    Bytes answer = ask(kGetStatus, 0, 6).data;
    return answer.size() == 6 ? Status{int(answer[0]), int(answer[4])} : Status{};
  }

  // Downloads data as a host tool does: block after block, then an empty one, then it waits until the data is on the
  // medium.
  Status download(const std::string &data, uint16_t block_size = kBlock) {
    uint16_t number = 0;
    for (size_t at = 0; at < data.size(); at += block_size) {
      if (!tell(kDownload, number++, std::string_view(data).substr(at, block_size)).done()) return status();
      if (Status now = status(); now != Status{0, kDownloadIdle}) return now;
    }
    if (!tell(kDownload, number).done()) return status();
    Status now;
    for (int asked = 0; asked < 20000 && (now = status()).state == kManifest; asked++) {
    }
    return now;
  }
  std::string upload(uint16_t block_size = kBlock) {
    std::string data;
    for (uint16_t number = 0;; number++) {
      UsbHost::Reply block = ask(kUpload, number, block_size);
      data += block.text();
      if (!block.done()) return "failed after " + std::to_string(data.size());
      if (block.data.size() < block_size) return data;
    }
  }

  Session session;
  UsbHost host{session};
};

}  // namespace tarn
