// X.509 certificates: a public key, its owner, and the issuer who certifies that.
#pragma once

#include <expected>

#include "efi/crypto/public_key.h"

namespace tarn {

// Views point into the data that was parsed, which must outlive the certificate.
struct x509_certificate {
  x509_certificate *next;    // the next certificate in the message
  x509_certificate *signer;  // the certificate in the message that signed this one
  public_key pub;
  public_key_signature sig;
  HeapPtr<char> issuer, subject;  // readable names
  KeyId id, skid;
  s64 valid_from, valid_to;  // seconds since 1970
  ByteView tbs;              // the signed part
  ByteView raw_sig, raw_serial, raw_issuer, raw_subject, raw_skid;
  uint index;  // in its message, from 1
  bool seen;   // by the current walk along the chain
  bool self_signed;
  bool unsupported_key, unsupported_sig;
};

// A new certificate or an error pointer.
x509_certificate *x509_cert_parse(const void *data, size_t datalen);
void x509_free_certificate(x509_certificate *cert);

// Seconds since 1970 of a UTCTime or GeneralizedTime, or an error.
[[nodiscard]] std::expected<s64, int> x509_decode_time(const asn1_element &time);

// Makes a readable name of a certificate's owner: "organization: common name", or whatever part of it there is. Returns
// a heap string, null if memory runs out, or an error pointer if the name is malformed.
char *x509_fabricate_name(Asn1Reader name);

}  // namespace tarn
