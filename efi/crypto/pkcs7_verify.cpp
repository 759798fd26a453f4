// Checks a signature in a message, and follows the certificates of the message up to the one that has to be trusted.
#include <algorithm>

#include "efi/crypto/pkcs7.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr std::byte kSetTag{ASN1_SET};

// Computes the digest of what was signed: the content, or the attributes, which in turn contain the digest of the
// content.
int pkcs7_digest(const pkcs7_message &message, pkcs7_signed_info *signer) {
  public_key_signature &sig = signer->sig;
  bool has_attributes = !signer->authattrs.empty();
  if (!has_attributes && sig.digest_size) return 0;
  if (message.data) {
    if (int error = digest_for_signature(&sig, bytes_at(message.data, message.data_len))) return error;
  }
  if (!has_attributes) return sig.digest_size ? 0 : -EKEYREJECTED;
  if (signer->msgdigest.empty()) return -EKEYREJECTED;
  if (signer->msgdigest.size() != sig.digest_size) return -EBADMSG;
  if (!std::ranges::equal(signer->msgdigest, bytes_at(sig.digest, sig.digest_size))) return -EKEYREJECTED;
  return digest_for_signature(&sig, {&kSetTag, 1}, signer->authattrs);
}

x509_certificate *find_signer(const pkcs7_message &message, const public_key_signature &sig) {
  for (x509_certificate *cert = message.certs; cert; cert = cert->next)
    if (asymmetric_key_id_same(cert->id, sig.auth_ids[0]) && std::string_view{cert->pub.pkey_algo} == sig.pkey_algo)
      return cert;
  return nullptr;
}

// The certificate in the message that signed `cert`; null if the message doesn't contain it, or `cert` doesn't name it.
std::expected<x509_certificate *, int> find_issuer(const pkcs7_message &message, const x509_certificate &cert) {
  const KeyId &by_number = cert.sig.auth_ids[0], &by_key = cert.sig.auth_ids[1];
  for (x509_certificate *issuer = message.certs; issuer; issuer = issuer->next) {
    if (!asymmetric_key_id_same(by_number ? issuer->id : issuer->skid, by_number ? by_number : by_key)) continue;
    if (by_number && by_key && !asymmetric_key_id_same(issuer->skid, by_key)) return std::unexpected(-EKEYREJECTED);
    return issuer;
  }
  return nullptr;
}

int verify_chain(const pkcs7_message &message, x509_certificate *cert, x509_certificate **end) {
  for (x509_certificate *other = message.certs; other; other = other->next) {
    other->seen = false;
    other->signer = nullptr;
  }
  for (;;) {
    cert->seen = true;
    if (cert->unsupported_key) return 0;
    if (cert->self_signed) {
      *end = cert->signer = cert;
      return 0;
    }
    auto issuer = find_issuer(message, *cert);
    if (!issuer) return issuer.error();
    if (!*issuer || (*issuer)->seen) {
      *end = *issuer ? *issuer : cert;
      return 0;
    }
    if (int error = public_key_verify_signature(&(*issuer)->pub, &cert->sig)) return error;
    cert->signer = *issuer;
    cert = *issuer;
  }
}

}  // namespace

int pkcs7_verify_one(pkcs7_message *pkcs7, pkcs7_signed_info *sinfo, x509_certificate **signer) {
  if (int error = pkcs7_digest(*pkcs7, sinfo)) return error;
  x509_certificate *cert = find_signer(*pkcs7, sinfo->sig);
  sinfo->signer = cert;
  if (!cert) return 0;
  if (sinfo->aa_set & PKCS7_SIGNING_TIME &&
      (sinfo->signing_time < cert->valid_from || sinfo->signing_time > cert->valid_to))
    return -EKEYREJECTED;
  if (int error = public_key_verify_signature(&cert->pub, &sinfo->sig)) return error;
  return verify_chain(*pkcs7, cert, signer);
}

}  // namespace tarn
