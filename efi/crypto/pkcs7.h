// PKCS#7 signed messages: what was signed, by whom, and the included certificates.
#pragma once

#include "efi/crypto/x509.h"

namespace tarn {

// Signed attributes that a message may carry, each at most once.
enum pkcs7_attributes : u8 {
  PKCS7_CONTENT_TYPE = 0x1,
  PKCS7_SIGNING_TIME = 0x2,
  PKCS7_MESSAGE_DIGEST = 0x4,
  PKCS7_SMIME_CAPABILITIES = 0x8,
  PKCS7_SP_OPUS_INFO = 0x10,
  PKCS7_STATEMENT_TYPE = 0x20,
};

struct pkcs7_signed_info {
  pkcs7_signed_info *next;
  x509_certificate *signer;
  uint index;  // from 1
  ByteView msgdigest;
  ByteView authattrs;  // encoded, without the tag; empty if there are none
  u8 aa_set;
  s64 signing_time;
  public_key_signature sig;  // for a detached signature, the caller stores the content's digest here
};

// Views point into the data that was parsed, which must outlive the message.
struct pkcs7_message {
  ~pkcs7_message();

  x509_certificate *certs;
  pkcs7_signed_info *signed_infos;
  u8 version;
  bool have_authattrs;
  OID data_type;     // OID_data or OID_msIndirectData
  const void *data;  // the embedded content; null for a detached signature
  size_t data_len, data_hdrlen;
};

// A new message or an error pointer.
pkcs7_message *pkcs7_parse_message(const void *data, size_t datalen);
void pkcs7_free_message(pkcs7_message *pkcs7);
// Returns the embedded content, whose header is directly before it, or -ENODATA if there is none.
[[nodiscard]] int pkcs7_get_content_data(const pkcs7_message *pkcs7, const void **data, size_t *data_len,
                                         size_t *headerlen);

// Verifies one signature with the certificates of the message. `*signer` becomes the last certificate of the chain. It
// isn't changed if the message has no certificate for the signature, so set it to null before: a result of 0 alone
// doesn't prove anything.
[[nodiscard]] int pkcs7_verify_one(pkcs7_message *pkcs7, pkcs7_signed_info *sinfo, x509_certificate **signer);

}  // namespace tarn
