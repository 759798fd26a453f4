// Public keys and the signatures that they verify, as certificates and signed messages carry them.
#pragma once

#include "common/heap/owner.h"
#include "efi/crypto/digest.h"
#include "efi/crypto/oid_registry.h"
#include "lib/asn1.h"

namespace tarn {

// Names a certificate: its number together with its issuer, or the identifier of its key.
struct asymmetric_key_id {
  u16 len;
  u8 data[];
};
using KeyId = HeapPtr<asymmetric_key_id>;

// The two parts one behind the other; null without memory.
KeyId asymmetric_key_generate_id(ByteView first, ByteView second);
// False when one of them is missing.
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
  KeyId auth_ids[2];  // of the signing key: by issuer and serial number, by key identifier
  HeapPtr<u8> s;
  u32 s_size;
  u8 digest[kLargestDigest];  // of what is signed
  u8 digest_size;             // 0: not known yet
  const char *pkey_algo, *hash_algo, *encoding;
};

// 0, -ENOPKG for an algorithm that is not supported, -EKEYREJECTED, -EINVAL.
[[nodiscard]] int public_key_verify_signature(const public_key *pkey, const public_key_signature *sig);

// Digests the parts one behind the other into the signature; -ENOPKG unless its algorithm may vouch for anything.
[[nodiscard]] int digest_for_signature(public_key_signature *sig, ByteView first, ByteView second = {});

// A copy on the heap; null without memory.
HeapPtr<u8> copy_bytes(ByteView data);

// An algorithm and its parameters, which are kept as they are encoded.
struct algorithm_identifier {
  asn1_element oid;
  ByteView parameters;
  OID known() const { return look_up_OID(oid.value.data(), oid.value.size()); }
};
std::optional<algorithm_identifier> take_algorithm(Asn1Reader &in);
// "sha256" for that digest's identifier, null for anything else.
const char *digest_name(OID oid);

}  // namespace tarn
