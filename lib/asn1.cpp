// Parses headers of ASN.1 elements, and finds the end of elements of indefinite length.
#include "lib/asn1.h"

namespace tarn {
namespace {

// Decodes the tag and length in front of an element; for an indefinite length it walks the nested
// elements until the end marker. Asn1Reader::take() works on a copy of its reader and stores it
// back only after the whole element was found, so a failure moves nothing. The input decides how
// deep indefinite lengths nest, so that recursion has a limit.
constexpr u8 kConstructed = 0x20, kLongTag = 0x1f, kLongLength = 0x80;
constexpr int kDeepestIndefinite = 10;

struct Header {
  u8 tag;
  bool indefinite;
  size_t length;
};

std::optional<Header> take_header(Reader &in) {
  auto tag = in.take<u8>();
  auto first = in.take<u8>();
  if (!tag || !first || (*tag & kLongTag) == kLongTag) return std::nullopt;
  if (*first < kLongLength) return Header{*tag, false, *first};
  if (*first == kLongLength) return *tag & kConstructed ? std::optional{Header{*tag, true, 0}} : std::nullopt;
  if (*first == kLongLength + 1) {
    auto length = in.take<u8>();
    return length ? std::optional{Header{*tag, false, *length}} : std::nullopt;
  }
  // Two length bytes are the most that is accepted, so no length exceeds 0xffff: 82 01 00 means
  // 256.
  if (*first != kLongLength + 2) return std::nullopt;
  auto length = in.take<be16>();
  return length ? std::optional{Header{*tag, false, *length}} : std::nullopt;
}

// Returns the contents of an element of indefinite length: complete elements up to two zero bytes, which are skipped.
std::optional<ByteView> take_indefinite(Reader &in, int depth) {
  if (depth > kDeepestIndefinite) return std::nullopt;
  ByteView all = in.rest();
  size_t start = in.position();
  for (;;) {
    size_t length = in.position() - start;
    auto header = take_header(in);
    if (!header) return std::nullopt;
    // The end marker reads as a header with tag 0 and length 0. `length` was measured before it,
    // which keeps the marker out of the contents.
    if (!header->tag && !header->length) return all.first(length);
    if (header->indefinite ? !take_indefinite(in, depth + 1) : !in.skip(header->length)) return std::nullopt;
  }
}

}  // namespace

std::optional<asn1_element> Asn1Reader::take() {
  Reader in = in_;
  auto header = take_header(in);
  if (!header) return std::nullopt;
  auto value = header->indefinite ? take_indefinite(in, 0) : in.take(header->length);
  if (!value) return std::nullopt;
  asn1_element element{header->tag, in_.rest().first(in.position() - in_.position()), *value};
  in_ = in;
  return element;
}

std::optional<Asn1Reader> Asn1Reader::enter(u8 tag) {
  if (depth_ == kDeepest) return std::nullopt;
  auto element = take(tag);
  return element ? std::optional{inside(*element)} : std::nullopt;
}

}  // namespace tarn
