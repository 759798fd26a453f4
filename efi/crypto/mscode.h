// The signed content in the signature of a program: the digest of its file.
#pragma once

#include "efi/crypto/public_key.h"

namespace tarn {

struct pefile_context {
  u8 digest[kLargestDigest];
  u32 digest_len;
  const char *digest_algo;
};

// `asn1hdrlen` is the length of the ASN.1 header, which is directly before the content.
[[nodiscard]] int mscode_parse(pefile_context *ctx, const void *content_data, size_t data_len, size_t asn1hdrlen);

}  // namespace tarn
