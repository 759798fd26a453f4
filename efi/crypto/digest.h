// The digests that signatures use. There are more of them than for boot images.
#pragma once

#include "common/hash/hash.h"
#include "lib/types.h"

namespace tarn {

struct checksum_algo;

constexpr size_t kLargestDigest = 64;

// The length of the digest in bytes, or 0 if the algorithm isn't supported.
size_t signature_digest_size(const char *name);
// Computes the digest of the regions, in order. Returns false on failure.
[[nodiscard]] bool signature_digest(const char *name, const image_region *regions, int count, u8 *digest);
// How an RSA signature identifies the digest; null if signatures with it aren't supported.
const checksum_algo *signature_checksum_algo(const char *name);

}  // namespace tarn
