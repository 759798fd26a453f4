// RSA public keys in DER encoding (PKCS #1).
#pragma once

#include "lib/types.h"

namespace tarn {

// Numbers are big-endian and point into the encoded key.
struct rsa_key {
  const u8 *n, *e;
  size_t n_sz, e_sz;
};

[[nodiscard]] int rsa_parse_pub_key(rsa_key *key, const void *der, uint size);

}  // namespace tarn
