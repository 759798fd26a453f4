// X.509 certificates: a public key, whose it is, and who says so.
#pragma once

#include <expected>

#include "efi/crypto/public_key.h"

namespace tarn {

// Views point into the data that was parsed, which must outlive the certificate.
struct x509_certificate {
  x509_certificate *next;    // in its message
  x509_certificate *signer;  // found in the message
  public_key pub;
  public_key_signature sig;
  HeapPtr<char> issuer, subject;  // for people
  KeyId id, skid;
  s64 valid_from, valid_to;  // seconds since 1970
  ByteView tbs;              // what is signed
  ByteView raw_sig, raw_serial, raw_issuer, raw_subject, raw_skid;
  uint index;  // in its message, from 1
  bool seen;   // by the current walk through the message
  bool self_signed;
  bool unsupported_key, unsupported_sig;
};

// A new certificate or an error pointer.
x509_certificate *x509_cert_parse(const void *data, size_t datalen);
void x509_free_certificate(x509_certificate *cert);

// Seconds since 1970 of a UTCTime or GeneralizedTime, or an error.
[[nodiscard]] std::expected<s64, int> x509_decode_time(const asn1_element &time);

// What to call the owner of a Name: "organization: common name", or what there is of it. Null without memory, an error
// pointer for a damaged name.
char *x509_fabricate_name(Asn1Reader name);

}  // namespace tarn
