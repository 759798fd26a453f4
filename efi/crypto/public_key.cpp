// Verifies RSA signatures, with the code that also verifies boot images.
#include "efi/crypto/public_key.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "boot/rsa/rsa.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Supplies what certificates and signed messages have in common: key identifiers, algorithm names,
// digests, and the check of an RSA signature. A caller first sets the algorithm names in a
// public_key_signature, then has digest_for_signature fill in the digest, and only then calls
// public_key_verify_signature, which works from these stored fields and never sees the signed
// data.
struct DigestName {
  OID oid;
  const char *name;
};
// A row only gives an algorithm its name. Whether signatures can use it is decided by
// signature_checksum_algo.
constexpr DigestName digest_names[] = {
    {OID_md4, "md4"},       {OID_md5, "md5"},       {OID_sha1, "sha1"},     {OID_sha256, "sha256"},
    {OID_sha384, "sha384"}, {OID_sha512, "sha512"}, {OID_sha224, "sha224"},
};

}  // namespace

KeyId asymmetric_key_generate_id(ByteView first, ByteView second) {
  size_t size = first.size() + second.size();
  // The length is stored in 16 bits, so parts of more than 65535 bytes together give null.
  KeyId id{size <= UINT16_MAX ? static_cast<asymmetric_key_id *>(malloc(sizeof(asymmetric_key_id) + size)) : nullptr};
  if (!id) return id;
  id->len = u16(size);
  std::copy(second.begin(), second.end(),
            std::copy(first.begin(), first.end(), reinterpret_cast<std::byte *>(id->data)));
  return id;
}

bool asymmetric_key_id_same(const KeyId &a, const KeyId &b) {
  // Two missing identifiers don't match either; x509_check_for_self_signed relies on this when a
  // certificate has only one kind.
  return a && b && a->len == b->len && !memcmp(a->data, b->data, a->len);
}

int public_key_verify_signature(const public_key *pkey, const public_key_signature *sig) {
  if (!pkey || !sig || !sig->pkey_algo || !sig->hash_algo) return -EINVAL;
  if (std::string_view{sig->pkey_algo} != "rsa") {
    log_err(LOGC_NONE, "PKEY: Encryption is not RSA: %s\n", sig->pkey_algo);
    return -ENOPKG;
  }
  char name[256];
  // The signature's length selects the key size: 256 bytes with SHA-256 give "sha256,rsa2048".
  if (snprintf(name, sizeof name, "%s,%s%d", sig->hash_algo, sig->pkey_algo, int(sig->s_size * 8)) >= int(sizeof name))
    return -EINVAL;
  image_sign_info info{.name = name,
                       .checksum = signature_checksum_algo(sig->hash_algo),
                       .padding = image_get_padding_algo("pkcs-1.5"),
                       .crypto = image_get_crypto_algo(name),
                       .required_keynode = -1,
                       .key = pkey->key.get(),
                       .keylen = int(pkey->keylen)};
  if (!info.checksum || !info.crypto || !info.padding) {
    log_err(LOGC_NONE, "PKEY: <%s> not supported on image_get_(checksum|crypto)_algo()\n", name);
    return -ENOPKG;
  }
  // Also refuses a signature whose digest hasn't been computed, as its size is still 0.
  if (sig->digest_size != info.checksum->checksum_len) return -EKEYREJECTED;
  return rsa_verify_with_pkey(&info, sig->digest, sig->s.get(), sig->s_size) ? -EKEYREJECTED : 0;
}

int digest_for_signature(public_key_signature *sig, ByteView first, ByteView second) {
  const checksum_algo *digest = signature_checksum_algo(sig->hash_algo);
  image_region parts[] = {{first.data(), int(first.size())}, {second.data(), int(second.size())}};
  if (!digest || !signature_digest(sig->hash_algo, parts, 2, sig->digest)) return -ENOPKG;
  // Set only on success. A second call replaces the digest, as pkcs7_digest does when it goes from
  // the content to the attributes.
  sig->digest_size = u8(digest->checksum_len);
  return 0;
}

HeapPtr<u8> copy_bytes(ByteView data) {
  // Allocates at least one byte, so that null means lack of memory and never empty data.
  auto copy = HeapPtr<u8>::zeroed(std::max<size_t>(data.size(), 1));
  if (copy && !data.empty()) memcpy(copy.get(), data.data(), data.size());
  return copy;
}

std::optional<algorithm_identifier> take_algorithm(Asn1Reader &in) {
  auto fields = in.enter(ASN1_SEQUENCE);
  auto oid = fields ? fields->take(ASN1_OID) : std::nullopt;
  if (!oid) return std::nullopt;
  ByteView parameters = fields->rest();
  // Parameters may be absent, but otherwise must be exactly one element, such as 05 00.
  if (!parameters.empty() && (!fields->take() || !fields->at_end())) return std::nullopt;
  return algorithm_identifier{*oid, parameters};
}

const char *digest_name(OID oid) {
  auto *row = std::ranges::find(digest_names, oid, &DigestName::oid);
  return row == std::end(digest_names) ? nullptr : row->name;
}

}  // namespace tarn
