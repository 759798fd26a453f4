// Exponentiation modulo an RSA key's modulus by Montgomery's method, on numbers of 32-bit words with the least
// significant word first.
#include <bit>
#include <cstring>

#include "drivers/crypto/mod_exp.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr int kMostWords = kLargestRsaKey / 32;
using Number = u32[kMostWords];

struct PublicKey {
  int words;
  u32 n0inv;
  Number modulus, rr;
  u64 exponent;
};

void load(Number &number, const void *bytes, int words) {
  auto *stored = static_cast<const be32 *>(bytes);
  for (int i = 0; i < words; i++) number[i] = stored[words - 1 - i];
}

void store(const Number &number, void *bytes, int words) {
  auto *stored = static_cast<be32 *>(bytes);
  for (int i = 0; i < words; i++) stored[words - 1 - i] = number[i];
}

void subtract_modulus(const PublicKey &key, Number &number) {
  s64 borrow = 0;
  for (int i = 0; i < key.words; i++) {
    borrow += s64{number[i]} - key.modulus[i];
    number[i] = u32(borrow);
    borrow >>= 32;
  }
}

bool reaches_modulus(const PublicKey &key, const Number &number) {
  for (int i = key.words - 1; i >= 0; i--)
    if (number[i] != key.modulus[i]) return number[i] > key.modulus[i];
  return true;
}

// result = (result + a * b + the multiple of the modulus that clears the lowest word) / 2^32
void add_product(const PublicKey &key, Number &result, u32 a, const Number &b) {
  u64 sum = u64{a} * b[0] + result[0];
  u32 multiple = u32(sum) * key.n0inv;
  u64 reduced = u64{multiple} * key.modulus[0] + u32(sum);
  for (int i = 1; i < key.words; i++) {
    sum = (sum >> 32) + u64{a} * b[i] + result[i];
    reduced = (reduced >> 32) + u64{multiple} * key.modulus[i] + u32(sum);
    result[i - 1] = u32(reduced);
  }
  sum = (sum >> 32) + (reduced >> 32);
  result[key.words - 1] = u32(sum);
  if (sum >> 32) subtract_modulus(key, result);
}

// The Montgomery product of `a` and `b`, neither of which may be `result`.
void multiply(const PublicKey &key, Number &result, const Number &a, const Number &b) {
  memset(result, 0, sizeof(u32) * key.words);
  for (int i = 0; i < key.words; i++) add_product(key, result, a[i], b);
}

int raise(const PublicKey &key, Number &value) {
  if (key.exponent < 3 || !(key.exponent & 1)) return -EINVAL;
  Number scaled, square, result;
  multiply(key, result, value, key.rr);
  memcpy(scaled, result, sizeof scaled);
  for (int bit = std::bit_width(key.exponent) - 2; bit > 0; bit--) {
    multiply(key, square, result, result);
    if (key.exponent >> bit & 1) multiply(key, result, square, scaled);
    else memcpy(result, square, sizeof result);
  }
  // The exponent is odd, so one factor is left. Using it unscaled also converts the result back from its scaled form.
  multiply(key, square, result, result);
  multiply(key, result, square, value);
  if (reaches_modulus(key, result)) subtract_modulus(key, result);
  memcpy(value, result, sizeof value);
  return 0;
}

}  // namespace

int rsa_mod_exp_sw(const u8 *sig, u32 sig_len, const key_prop *node, u8 *out) {
  if (!node) return -EBADF;
  if (!node->modulus || !node->rr || node->num_bits < kSmallestRsaKey || node->num_bits > kLargestRsaKey)
    return -EFAULT;
  PublicKey key{.words = node->num_bits / 32, .n0inv = node->n0inv};
  if (sig_len != sizeof(u32) * key.words) return -EINVAL;
  load(key.modulus, node->modulus, key.words);
  load(key.rr, node->rr, key.words);
  key.exponent = node->public_exponent ? u64{*static_cast<const be64 *>(node->public_exponent)} : 65537;

  Number value{};
  load(value, sig, key.words);
  if (int ret = raise(key, value)) return ret;
  store(value, out, key.words);
  return 0;
}

}  // namespace tarn
