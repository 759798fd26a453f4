// Computes digests for UEFI's signatures: with the algorithms of signed boot images, and with SHA-384 and SHA-512.
#include "efi/crypto/digest.h"

#include <algorithm>
#include <string_view>

#include "boot/fit/image_signature.h"
#include "common/hash/sha512.h"
#include "common/time/cyclic.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// How signatures identify their digest algorithm (PKCS#1).
constexpr u8 sha384_der_prefix[] = {0x30, 0x41, 0x30, 0x0d, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                    0x65, 0x03, 0x04, 0x02, 0x02, 0x05, 0x00, 0x04, 0x30};
constexpr u8 sha512_der_prefix[] = {0x30, 0x51, 0x30, 0x0d, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                    0x65, 0x03, 0x04, 0x02, 0x03, 0x05, 0x00, 0x04, 0x40};
constexpr checksum_algo long_digests[] = {
    {"sha384", kSha384Size, sizeof sha384_der_prefix, sha384_der_prefix, nullptr},
    {"sha512", kSha512Size, sizeof sha512_der_prefix, sha512_der_prefix, nullptr},
};

const checksum_algo *find_long(const char *name) {
  auto *row = std::ranges::find(long_digests, std::string_view{name}, &checksum_algo::name);
  return row == std::end(long_digests) ? nullptr : row;
}

}  // namespace

size_t signature_digest_size(const char *name) {
  if (const checksum_algo *algo = find_long(name)) return size_t(algo->checksum_len);
  const hash_algo *algo;
  return hash_progressive_lookup_algo(name, &algo) ? 0 : size_t(algo->digest_size);
}

bool signature_digest(const char *name, const image_region *regions, int count, u8 *digest) {
  const checksum_algo *algo = find_long(name);
  if (!algo) return !hash_calculate(name, regions, count, digest);
  Sha512 hash{size_t(algo->checksum_len)};
  for (const image_region &region : std::span{regions, size_t(count)})
    in_chunks(static_cast<const u8 *>(region.data), uint(region.size), 0x10000,
              [&](const u8 *data, uint length) { hash.update(data, length); });
  hash.finish(digest);
  return true;
}

const checksum_algo *signature_checksum_algo(const char *name) {
  if (const checksum_algo *algo = find_long(name)) return algo;
  char full_name[32];
  std::string_view short_name = name;
  if (short_name.size() + 2 > sizeof full_name) return nullptr;
  *std::ranges::copy(short_name, full_name).out = ',';
  full_name[short_name.size() + 1] = 0;
  return image_get_checksum_algo(full_name);
}

}  // namespace tarn
