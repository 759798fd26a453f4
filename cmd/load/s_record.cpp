/*
 * Decodes one line of text into a record's type, address and data. The type digit fixes the
 * address width, then a single HexReader runs over length, address, data and checksum in that
 * order, so its sum covers them all. A bad digit makes the reader invalid for good, which lets
 * callers check after a group of reads.
 */
#include "s_record.h"

#include <cstring>

#include "lib/text/text.h"

namespace tarn {

namespace {

// Reads two hexadecimal digits for each byte, and sums up the bytes.
class HexReader {
 public:
  explicit HexReader(const char *text) : text_{text} {}
  u8 next() {
    int high = hex_digit_value(text_[0]);
    // The second digit is looked at only after a valid first one, so reading stops at the string's
    // zero byte.
    int low = high < 0 ? -1 : hex_digit_value(text_[1]);
    if (low < 0) {
      valid_ = false;
      return 0;
    }
    text_ += 2;
    u8 byte = high << 4 | low;
    sum_ += byte;
    return byte;
  }
  bool valid() const { return valid_; }
  u8 sum() const { return sum_; }

 private:
  const char *text_;
  bool valid_ = true;
  u8 sum_ = 0;
};

int address_length(int type) {
  switch (type) {
    case SREC_HEADER:
    case SREC_DATA2:
    case SREC_COUNT:
    case SREC_END2: return 2;
    case SREC_DATA3:
    case SREC_END3: return 3;
    case SREC_DATA4:
    case SREC_END4: return 4;
    default: return 0;
  }
}

}  // namespace

int srec_decode(const char *input, int *count, ulong *addr, u8 *data) {
  *count = 0;
  *addr = 0;
  const char *record = strchr(input, 'S');
  if (!record) return SREC_EMPTY;
  int type = record[1] - '0';
  int address_bytes = address_length(type);
  if (!address_bytes) return SREC_E_BADTYPE;

  HexReader in{record + 2};
  // The length byte counts address, data and checksum: S9030000FC gives 3 - 2 - 1 = 0 data bytes.
  int length = in.next() - address_bytes - 1;  // without the checksum
  for (int i = 0; i < address_bytes; ++i) *addr = *addr << 8 | in.next();
  if (!in.valid()) return SREC_E_NOSREC;
  if (length < 0) return SREC_E_BADCHKS;
  if (type == SREC_COUNT) length = 0;
  for (int i = 0; i < length && in.valid(); ++i) data[i] = in.next();
  in.next();
  if (!in.valid()) return SREC_E_NOSREC;
  // The checksum is the complement of the other bytes' sum: 03 + 00 + 00 + FC = FF.
  if (in.sum() != 0xff) return SREC_E_BADCHKS;
  *count = length;
  return type;
}

}  // namespace tarn
