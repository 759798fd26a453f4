// Modular exponentiation, the arithmetic of RSA: by a device of class UCLASS_MOD_EXP, or directly in software.
#pragma once

#include "lib/types.h"

namespace tarn {

struct udevice;

constexpr int kSmallestRsaKey = 2048, kLargestRsaKey = 4096;  // bits

// A public key prepared for fast arithmetic. Numbers are big-endian bytes.
struct key_prop {
  const void *rr;  // (2 ^ num_bits) squared, modulo the modulus
  const void *modulus;
  const void *public_exponent;  // 8 bytes; null means 65537
  u32 n0inv;                    // -1 / modulus, modulo 2 ^ 32
  int num_bits;
  u32 exp_len;
};

// `sig` to the power of the public exponent, modulo the modulus: by a device, or in software for rsa_mod_exp_sw().
struct mod_exp_ops {
  int (*mod_exp)(udevice *dev, const u8 *sig, u32 sig_len, const key_prop *node, u8 *out);
};
[[nodiscard]] int rsa_mod_exp(udevice *dev, const u8 *sig, u32 sig_len, const key_prop *node, u8 *out);
[[nodiscard]] int rsa_mod_exp_sw(const u8 *sig, u32 sig_len, const key_prop *node, u8 *out);

}  // namespace tarn
