// PKCS#7 signed messages: what was signed, by whom, and the certificates that came along.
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
  ByteView authattrs;  // as encoded, without the first byte; empty when there are none
  u8 aa_set;
  s64 signing_time;
  public_key_signature sig;  // of a detached signature, the caller puts the digest of the content here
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
// The embedded content, whose header lies just before it; -ENODATA when there is none.
[[nodiscard]] int pkcs7_get_content_data(const pkcs7_message *pkcs7, const void **data, size_t *data_len,
                                         size_t *headerlen);

// Checks one signature with the certificates of the message. `signer` becomes the last certificate of the chain; it is
// left alone when the message has no certificate for the signature, so clear it before: 0 alone is no proof.
[[nodiscard]] int pkcs7_verify_one(pkcs7_message *pkcs7, pkcs7_signed_info *sinfo, x509_certificate **signer);

}  // namespace tarn
