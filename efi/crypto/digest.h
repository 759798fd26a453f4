// The digests that signatures are made of. These are more than boot images know.
#pragma once

#include "common/hash/hash.h"
#include "lib/types.h"

namespace tarn {

struct checksum_algo;

constexpr size_t kLargestDigest = 64;

// The length of the digest in bytes, 0 when it can't be computed.
size_t signature_digest_size(const char *name);
// Digests the regions in order; false when it can't.
[[nodiscard]] bool signature_digest(const char *name, const image_region *regions, int count, u8 *digest);
// How the digest is named in an RSA signature; null when it may not be in one.
const checksum_algo *signature_checksum_algo(const char *name);

}  // namespace tarn
