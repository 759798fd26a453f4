// ASN.1 values in the basic encoding (BER and its strict form DER) that certificates, keys and signatures use.
#pragma once

#include <optional>

#include "lib/bytes.h"

namespace tarn {

enum asn1_tag : u8 {
  ASN1_BOOLEAN = 0x01,
  ASN1_INTEGER = 0x02,
  ASN1_BIT_STRING = 0x03,
  ASN1_OCTET_STRING = 0x04,
  ASN1_OID = 0x06,
  ASN1_UTC_TIME = 0x17,
  ASN1_GENERALIZED_TIME = 0x18,
  ASN1_SEQUENCE = 0x30,
  ASN1_SET = 0x31,
};
// The tags of numbered fields, such as [0], for primitive and for constructed values.
constexpr u8 asn1_field(u8 number) { return 0x80 | number; }
constexpr u8 asn1_structured_field(u8 number) { return 0xa0 | number; }

struct asn1_element {
  u8 tag;
  ByteView whole;  // with its header, and the end marker of an indefinite length
  ByteView value;
  size_t header_length() const { return size_t(value.data() - whole.data()); }
};

// Reads the elements of a structure one by one. The functions return nothing if the next element is malformed or has
// another tag; the position is then unchanged.
class Asn1Reader {
 public:
  static constexpr size_t kLargestInput = 0xffff;

  explicit Asn1Reader(ByteView data) : in_{data} {}

  bool at_end() const { return !in_.left(); }
  bool next_is(u8 tag) const { return in_.left() && u8(in_.rest()[0]) == tag; }
  ByteView rest() const { return in_.rest(); }

  std::optional<asn1_element> take();
  std::optional<asn1_element> take(u8 tag) { return next_is(tag) ? take() : std::nullopt; }
  // Returns a reader for the contents of a structure, nothing if it is nested more than ten levels deep.
  std::optional<Asn1Reader> enter(u8 tag);
  Asn1Reader inside(const asn1_element &element) const { return {element.value, depth_ + 1}; }

 private:
  static constexpr int kDeepest = 10;
  Asn1Reader(ByteView data, int depth) : in_{data}, depth_{depth} {}

  Reader in_;
  int depth_ = 0;
};

}  // namespace tarn
