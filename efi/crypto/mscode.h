// What the signature of a program says about it: the digest of the file.
#pragma once

#include "efi/crypto/public_key.h"

namespace tarn {

struct pefile_context {
  u8 digest[kLargestDigest];
  u32 digest_len;
  const char *digest_algo;
};

// `asn1hdrlen` bytes before the content belong to it too.
[[nodiscard]] int mscode_parse(pefile_context *ctx, const void *content_data, size_t data_len, size_t asn1hdrlen);

}  // namespace tarn
