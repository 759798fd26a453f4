// Prepares a DER-encoded RSA public key. Such keys come from files and are untrusted.
#include <cstring>

#include "boot/rsa/rsa.h"
#include "boot/rsa/rsa_key.h"
#include "common/heap/owner.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kMostBytes = kLargestRsaKey / 8;

// The prepared key and the numbers that it points to.
struct KeyRecord {
  key_prop prop;
  u8 modulus[kMostBytes], rr[kMostBytes];
  be64 exponent;
};

ByteView without_leading_zeros(ByteView number) {
  while (!number.empty() && number[0] == std::byte{0}) number = number.subspan(1);
  return number;
}

// Returns -1 / odd modulo 2^32, by Newton's method: every step doubles the number of correct bits.
u32 negative_inverse(u32 odd) {
  u32 inverse = odd;  // correct in the lowest three bits
  for (int i = 0; i < 4; i++) inverse *= 2 - odd * inverse;
  return -inverse;
}

// number = 2 * number modulo `modulus`, big-endian
void double_modulo(u8 *number, const u8 *modulus, size_t size) {
  uint carry = 0;
  for (size_t i = size; i-- > 0;) {
    carry |= uint{number[i]} << 1;
    number[i] = u8(carry);
    carry >>= 8;
  }
  if (!carry && memcmp(number, modulus, size) < 0) return;
  int borrow = 0;
  for (size_t i = size; i-- > 0;) {
    borrow += number[i] - modulus[i];
    number[i] = u8(borrow);
    borrow >>= 8;
  }
}

}  // namespace

int rsa_gen_key_prop(const void *encoded, u32 keylen, key_prop **propp) {
  rsa_key key;
  if (int ret = rsa_parse_pub_key(&key, encoded, keylen)) return ret;
  ByteView n = without_leading_zeros(bytes_at(key.n, key.n_sz)), e = without_leading_zeros(bytes_at(key.e, key.e_sz));
  bool right_size = n.size() >= kSmallestRsaKey / 8 && n.size() <= kMostBytes && n.size() % sizeof(u32) == 0;
  if (!right_size || e.empty() || e.size() > sizeof(u64) || !(u8(n.back()) & 1)) return -EINVAL;

  auto record = HeapPtr<KeyRecord>::zeroed();
  if (!record) return -ENOMEM;
  memcpy(record->modulus, n.data(), n.size());
  u64 exponent = 0;
  for (std::byte digit : e) exponent = exponent << 8 | u8(digit);
  record->exponent = exponent;

  // rr = 2^(2 * bits) modulo the modulus. Doubling starts at the highest power of two that is surely below the modulus.
  int bits = int(n.size() * 8);
  record->rr[0] = 1;
  for (int i = bits - 8; i < 2 * bits; i++) double_modulo(record->rr, record->modulus, n.size());

  be32 lowest;
  memcpy(&lowest, n.data() + n.size() - sizeof lowest, sizeof lowest);
  record->prop = {.rr = record->rr,
                  .modulus = record->modulus,
                  .public_exponent = &record->exponent,
                  .n0inv = negative_inverse(lowest),
                  .num_bits = bits,
                  .exp_len = sizeof(u64)};
  *propp = &record.release()->prop;
  return 0;
}

void rsa_free_key_prop(key_prop *prop) { free(prop); }

}  // namespace tarn
