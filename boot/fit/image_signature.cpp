// The algorithms that a signature can name, such as "sha256,rsa2048".
#include "boot/fit/image_signature.h"

#include <string_view>

namespace tarn {
namespace {

// These identify the digest algorithm in a signature (PKCS#1).
constexpr u8 sha1_der_prefix[] = {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2b, 0x0e,
                                  0x03, 0x02, 0x1a, 0x05, 0x00, 0x04, 0x14};
constexpr u8 sha256_der_prefix[] = {0x30, 0x31, 0x30, 0x0d, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                    0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};

// The rows share one function, which is told by its first parameter which algorithm to run.
constinit const checksum_algo checksum_algos[] = {
    {"sha1", 20, sizeof sha1_der_prefix, sha1_der_prefix, hash_calculate},
    {"sha256", 32, sizeof sha256_der_prefix, sha256_der_prefix, hash_calculate},
};

// Works for the array above as well as for the linker lists, and compares names by content. The
// result points into the table itself, so callers do not free it.
template <class Table>
auto find(const Table &table, std::string_view name) -> decltype(&*std::begin(table)) {
  for (const auto &row : table)
    if (row.name == name) return &row;
  return nullptr;
}

}  // namespace

// Takes the part before the first comma: "sha256,rsa2048" has it at position 6, which gives
// "sha256".
const checksum_algo *image_get_checksum_algo(const char *full_name) {
  std::string_view name = full_name;
  size_t comma = name.find(',');
  return comma == name.npos ? nullptr : find(checksum_algos, name.substr(0, comma));
}

const crypto_algo *image_get_crypto_algo(const char *full_name) {
  std::string_view name = full_name;
  size_t comma = name.find(',');
  // Everything after the first comma is the name, here "rsa2048"; a second comma would stay part
  // of it and has to match, too.
  return comma == name.npos ? nullptr : find(cryptos_entries(), name.substr(comma + 1));
}

const padding_algo *image_get_padding_algo(const char *name) { return name ? find(paddings_entries(), name) : nullptr; }

}  // namespace tarn
