// Reads an RSA public key: a DER sequence of the modulus and the public exponent.
#include "boot/rsa/rsa_key.h"
#include "lib/asn1.h"
#include "lib/error_codes.h"

namespace tarn {

int rsa_parse_pub_key(rsa_key *key, const void *der, uint size) {
  Asn1Reader outer{bytes_at(der, size)};
  auto in = outer.enter(ASN1_SEQUENCE);
  if (!in || !outer.at_end()) return -EBADMSG;
  auto n = in->take(ASN1_INTEGER);
  auto e = n ? in->take(ASN1_INTEGER) : std::nullopt;
  if (!e || !in->at_end()) return -EBADMSG;
  if (n->value.empty() || e->value.empty() || e->value.size() > n->value.size()) return -EINVAL;

  *key = {.n = reinterpret_cast<const u8 *>(n->value.data()),
          .e = reinterpret_cast<const u8 *>(e->value.data()),
          .n_sz = n->value.size(),
          .e_sz = e->value.size()};
  return 0;
}

}  // namespace tarn
