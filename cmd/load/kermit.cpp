#include "kermit.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "common/console/console.h"
#include "received_data.h"

namespace tarn {

namespace {

constexpr u8 kMark = 0x01, kCtrlC = 0x03, kCarriageReturn = 0x0d;
constexpr int kLongestPacket = 94 * 95 + 94;  // data and check of an extended packet

// Numbers are transmitted as printable characters.
constexpr u8 to_char(uint value) { return value + 32; }
constexpr int from_char(u8 c) { return c - 32; }
constexpr u8 check_character(uint sum) { return to_char((sum + (sum >> 6 & 3)) & 0x3f); }

constexpr u8 unquote(u8 c) {
  if ((c & 0x60) == 0x40) return c & ~0x40;
  if ((c & 0x7f) == 0x3f) return c | 0x40;
  return c;
}

struct SenderParameters {
  int pad_count = 0;
  u8 pad_character = 0;
  u8 end_of_line = kCarriageReturn;
  u8 quote = '#';

  // Reads the fields from the third one on; a sender may omit the last ones.
  void take(const u8 *fields, int count) {
    *this = {};
    if (count > 2) pad_count = from_char(fields[2]);
    if (count > 3) pad_character = unquote(fields[3]);
    if (count > 4) end_of_line = from_char(fields[4]);
    if (count > 5) quote = fields[5];
  }
};

class Packet {
 public:
  u8 type() const { return type_; }
  int sequence() const { return sequence_; }
  u8 *data() { return data_; }
  int size() const { return size_; }

  // Receives the rest of a packet, after the mark. Returns false if it is damaged. Then none of its fields may be used:
  // a wrong sequence number would corrupt the file.
  bool receive() {
    sum_ = 0;
    u8 length_character, sequence_character, check;
    if (!next(length_character) || !next(sequence_character) || !next(type_)) return false;
    sequence_ = from_char(sequence_character);
    int length = from_char(length_character) - 2;
    if (length_character == to_char(0)) {
      u8 high, low;
      if (!next(high) || !next(low)) return false;
      u8 expected = check_character(sum_);
      if (!next(check) || check != expected) return false;
      length = from_char(high) * 95 + from_char(low);
    }
    if (length < 1 || length > kLongestPacket) return false;
    size_ = length - 1;
    for (int i = 0; i < size_; ++i) {
      if (!next(data_[i]) && !may_be_bare(data_[i])) return false;
    }
    u8 expected = check_character(sum_);
    return next(check) && check == expected && getchar() == kCarriageReturn;
  }

 private:
  // C-Kermit's default is to quote only those control characters that could disturb the transfer.
  static bool may_be_bare(u8 c) { return c && c != kMark && c != kCtrlC && c != kCarriageReturn; }

  // Returns false for control characters, which can only occur in data.
  bool next(u8 &character) {
    character = getchar();
    sum_ += character;
    return character & 0xe0;
  }

  uint sum_;
  int sequence_, size_;
  u8 type_;
  u8 data_[kLongestPacket];
};

class Receiver {
 public:
  explicit Receiver(ulong address) : start_{address}, address_{address} {}

  size_t run() {
    while (wait_for_mark()) {
      if (!packet_.receive()) {
        reply('N', expected_);
        continue;
      }
      // The sender repeats a packet if our reply was lost.
      bool is_new = packet_.sequence() != last_;
      last_ = packet_.sequence();
      expected_ = (last_ + 1) & 0x3f;
      if (packet_.type() == 'D' && is_new && !store()) return 0;
      // The user has cancelled the file at the sender.
      if (packet_.type() == 'Z' && packet_.size() && *packet_.data() == 'D') address_ = start_;
      if (packet_.type() == 'S') {  // a new transfer, perhaps after an aborted one
        address_ = start_;
        quoted_ = false;
        sender_.take(packet_.data(), packet_.size());
        acknowledge_parameters();
      } else {
        reply('Y', packet_.sequence());
      }
      if (packet_.type() == 'B') return address_ - start_;
    }
    return 0;
  }

 private:
  static bool wait_for_mark() {
    while (true) {
      int c = getchar();
      if (c == kMark) return true;
      if (c == kCtrlC) return false;
    }
  }

  // Decodes in place, because the data only becomes shorter.
  std::span<const u8> decode_data() {
    u8 *end = packet_.data();
    for (u8 c : std::span{packet_.data(), size_t(packet_.size())}) {
      if (!quoted_ && c == sender_.quote) {
        quoted_ = true;
        continue;
      }
      *end++ = quoted_ ? unquote(c) : c;
      quoted_ = false;
    }
    return {packet_.data(), end};
  }

  bool store() {
    std::span data = decode_data();
    int error = store_received(address_, data);
    if (!error) {
      address_ += data.size();
      return true;
    }
    // The sender shows this text to its user and stops.
    std::string_view reason = error < 0 ? "Cannot overwrite reserved area" : "Cannot write to the flash memory";
    reply('E', packet_.sequence(), reason);
    report_refused(error, address_, data.size());
    return false;
  }

  void acknowledge_parameters() {
    // Our own parameters, one for each field that the sender has sent: packets of 94 characters, 1 s time-out, no
    // padding, end of line CR, quote '#' for control characters only, one check character, no repeat counts, long
    // packets.
    static constexpr const char *fields[] = {"~", "!", " ", "@", "-", "#", "N", "1", "N", "\" ~~"};
    char text[16];
    char *end = text;
    int count = std::min<int>(packet_.size(), std::size(fields));
    for (int i = 0; i < count; ++i) {
      for (const char *c = fields[i]; *c; ++c) *end++ = *c;
    }
    reply('Y', packet_.sequence(), {text, size_t(end - text)});
  }

  void reply(char type, int sequence, std::span<const char> data = {}) {
    for (int i = 0; i < sender_.pad_count; ++i) putc(sender_.pad_character);
    putc(kMark);
    uint sum = 0;
    auto send = [&](u8 c) {
      sum += c;
      putc(c);
    };
    send(to_char(3 + data.size()));
    send(to_char(sequence));
    send(type);
    for (char c : data) send(c);
    putc(check_character(sum));
    putc(sender_.end_of_line);
  }

  ulong start_, address_;
  bool quoted_ = false;  // the previous character was the quote
  int last_ = -1, expected_ = 0;
  SenderParameters sender_;
  Packet packet_;
};

}  // namespace

size_t kermit_receive(ulong address) { return Receiver{address}.run(); }

}  // namespace tarn
