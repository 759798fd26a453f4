// Public keys and the signatures that they verify, as certificates and signed messages carry them.
#pragma once

#include "common/heap/owner.h"
#include "efi/crypto/digest.h"
#include "efi/crypto/oid_registry.h"
#include "lib/asn1.h"

namespace tarn {

// Identifies a certificate: by its serial number and issuer, or by the identifier of its key.
struct asymmetric_key_id {
  u16 len;
  u8 data[];
};
using KeyId = HeapPtr<asymmetric_key_id>;

// Concatenates the two parts. Returns null if they are too long or memory runs out.
KeyId asymmetric_key_generate_id(ByteView first, ByteView second);
// False if one of them is null.
bool asymmetric_key_id_same(const KeyId &a, const KeyId &b);

struct public_key {
  HeapPtr<u8> key;
  u32 keylen;
  OID algo;
  HeapPtr<u8> params;
  u32 paramlen;
  const char *pkey_algo;  // "rsa" or "ecrdsa"
};

struct public_key_signature {
  // Identify the signing key: [0] by issuer and serial number, [1] by its identifier. Messages have either in [0].
  KeyId auth_ids[2];
  HeapPtr<u8> s;
  u32 s_size;
  u8 digest[kLargestDigest];  // of what is signed
  u8 digest_size;             // 0 if not computed yet
  const char *pkey_algo, *hash_algo, *encoding;
};

// Returns 0, -ENOPKG if the algorithm isn't supported, -EKEYREJECTED if the signature is wrong, or -EINVAL.
[[nodiscard]] int public_key_verify_signature(const public_key *pkey, const public_key_signature *sig);

// Stores the digest of the concatenated parts in `*sig`. Returns -ENOPKG if signatures with its digest algorithm aren't
// supported.
[[nodiscard]] int digest_for_signature(public_key_signature *sig, ByteView first, ByteView second = {});

// Returns a copy on the heap, or null if memory runs out.
HeapPtr<u8> copy_bytes(ByteView data);

// An algorithm, and its parameters in encoded form.
struct algorithm_identifier {
  asn1_element oid;
  ByteView parameters;
  OID known() const { return look_up_OID(oid.value.data(), oid.value.size()); }
};
std::optional<algorithm_identifier> take_algorithm(Asn1Reader &in);
// The name of a digest algorithm, such as "sha256"; null for any other identifier.
const char *digest_name(OID oid);

}  // namespace tarn
