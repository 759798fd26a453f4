// RSA signatures: a public key prepared for fast arithmetic, and the checks that use it.
#pragma once

#include "boot/fit/image_signature.h"
#include "drivers/crypto/mod_exp.h"
#include "lib/types.h"

namespace tarn {

[[nodiscard]] int rsa_verify(image_sign_info *info, const image_region region[], int region_count, const u8 *sig,
                             uint sig_len);
[[nodiscard]] int rsa_verify_hash(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len);
[[nodiscard]] int rsa_verify_with_keynode(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len, int node);
[[nodiscard]] int rsa_verify_with_pkey(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len);
[[nodiscard]] int rsa_verify_key(image_sign_info *info, const key_prop *prop, const u8 *sig, u32 sig_len,
                                 const u8 *hash, u32 key_len);
// Returns -EINVAL for a wrong format, -EACCES for a digest mismatch.
[[nodiscard]] int padding_pkcs_15_verify(image_sign_info *info, const u8 *msg, int msg_len, const u8 *hash,
                                         int hash_len);

// Prepares a DER-encoded key. The caller frees it with rsa_free_key_prop().
[[nodiscard]] int rsa_gen_key_prop(const void *key, u32 keylen, key_prop **propp);
void rsa_free_key_prop(key_prop *prop);

}  // namespace tarn
