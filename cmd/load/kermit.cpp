#include "kermit.h"

#include <algorithm>
#include <string_view>

#include "arch/init.h"
#include "common/console/console.h"

namespace tarn {

namespace {

constexpr u8 kMark = 0x01, kCtrlC = 0x03, kCarriageReturn = 0x0d;
constexpr int kLongestPacket = 94 * 95 + 94;  // data and check of an extended packet

// Numbers travel as printable characters.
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

  // The fields from the third one on; a sender may leave out the later ones.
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
  const u8 *data() const { return data_; }
  int size() const { return size_; }

  // What follows the mark. Nothing of it counts until the whole packet has proved good: a damaged sequence number
  // would make good data be overwritten.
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
      if (!next(data_[i])) return false;
    }
    u8 expected = check_character(sum_);
    return next(check) && check == expected && getchar() == kCarriageReturn;
  }

 private:
  // Control characters never occur inside a packet.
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
  explicit Receiver(ulong address) : start_{address}, now_{.address = address}, before_{now_} {}

  size_t run() {
    while (wait_for_mark()) {
      if (!packet_.receive()) {
        reply('N', expected_);
        continue;
      }
      begin_packet();
      if (packet_.type() == 'D' && !store()) {
        // The sender shows this text to its user and stops.
        reply('E', packet_.sequence(), std::string_view{"Cannot overwrite reserved area"});
        return 0;
      }
      if (packet_.type() == 'S') {
        sender_.take(packet_.data(), packet_.size());
        acknowledge_parameters();
      } else {
        reply('Y', packet_.sequence());
      }
      if (packet_.type() == 'B') return now_.address - start_;
    }
    return 0;
  }

 private:
  struct Position {
    ulong address;
    bool quoted;  // the previous character was the quote
  };

  static bool wait_for_mark() {
    while (true) {
      int c = getchar();
      if (c == kMark) return true;
      if (c == kCtrlC) return false;
    }
  }

  // A packet that comes again, because the reply was lost, is stored over its first copy.
  void begin_packet() {
    if (packet_.sequence() == last_) now_ = before_;
    else before_ = now_;
    last_ = packet_.sequence();
    expected_ = (last_ + 1) & 0x3f;
  }

  // False when the memory belongs to somebody else.
  bool store() {
    if (!may_receive_data(now_.address, packet_.size())) return false;
    for (int i = 0; i < packet_.size(); ++i) {
      u8 c = packet_.data()[i];
      if (!now_.quoted && c == sender_.quote) {
        now_.quoted = true;
        continue;
      }
      *reinterpret_cast<u8 *>(now_.address++) = now_.quoted ? unquote(c) : c;
      now_.quoted = false;
    }
    return true;
  }

  void acknowledge_parameters() {
    // Our own wishes, one for each field that the sender knows: packets of 94 characters, 1 s time-out, no padding,
    // end of line CR, quote '#' for control characters only, one check character, no repeat counts, long packets.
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

  ulong start_;
  Position now_, before_;
  int last_ = -1, expected_ = 0;
  SenderParameters sender_;
  Packet packet_;
};

}  // namespace

size_t kermit_receive(ulong address) { return Receiver{address}.run(); }

}  // namespace tarn
