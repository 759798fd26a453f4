// Reads an RSA public key: a DER sequence of the modulus and the public exponent.
#include <optional>

#include "boot/rsa/rsa_key.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u8 kTagInteger = 0x02, kTagSequence = 0x30;

// The contents of the next element, which must carry `tag` and end within the data.
std::optional<ByteView> take_element(Reader &in, u8 tag) {
  auto found = in.take<u8>();
  auto first = in.take<u8>();
  if (!found || *found != tag || !first) return std::nullopt;
  size_t length = *first;
  if (length & 0x80) {
    size_t length_bytes = length & 0x7f;
    if (length_bytes == 0 || length_bytes > 4) return std::nullopt;
    length = 0;
    while (length_bytes--) {
      auto byte = in.take<u8>();
      if (!byte) return std::nullopt;
      length = length << 8 | *byte;
    }
  }
  return in.take(length);
}

}  // namespace

int rsa_parse_pub_key(rsa_key *key, const void *der, uint size) {
  Reader outer{bytes_at(der, size)};
  auto sequence = take_element(outer, kTagSequence);
  if (!sequence) return -EBADMSG;
  Reader in{*sequence};
  auto n = take_element(in, kTagInteger);
  auto e = n ? take_element(in, kTagInteger) : std::nullopt;
  if (!e || n->empty() || e->empty() || in.left()) return -EBADMSG;

  key->n = reinterpret_cast<const u8 *>(n->data());
  key->n_sz = n->size();
  key->e = reinterpret_cast<const u8 *>(e->data());
  key->e_sz = e->size();
  return 0;
}

}  // namespace tarn
