// RSA signatures with PKCS#1 v1.5 padding.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "boot/rsa/rsa.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {

// Raises a signature to the public exponent and compares the recovered block with the padding, DER
// prefix and digest that it should hold. rsa_verify() hashes the regions and passes the digest to
// rsa_verify_hash(), which picks the key: info->key without a device tree, the required node if
// one is set, otherwise the nodes under "/signature" in turn. Both kinds of key end as a key_prop
// in rsa_verify_key(), which runs the exponentiation and then the padding check. The tables at the
// end tie these functions to algorithm names.
int padding_pkcs_15_verify(image_sign_info *info, const u8 *msg, int msg_len, const u8 *hash, int hash_len) {
  const checksum_algo &checksum = *info->checksum;
  // The 3 stands for the bytes 00 and 01 in front of the padding and the 00 behind it. A 256-byte
  // block with a SHA-256 digest (32 bytes) and its prefix (19 bytes) needs exactly 202 bytes of
  // ff.
  int pad_len = msg_len - checksum.checksum_len - checksum.der_len - 3;
  if (pad_len < 0 || hash_len != checksum.checksum_len) return -EINVAL;
  if (*msg++ != 0 || *msg++ != 1) return -EINVAL;
  if (!std::all_of(msg, msg + pad_len, [](u8 byte) { return byte == 0xff; })) return -EINVAL;
  msg += pad_len;
  if (*msg++ != 0) return -EINVAL;
  if (memcmp(msg, checksum.der_prefix, checksum.der_len)) return -EINVAL;
  msg += checksum.der_len;
  return memcmp(msg, hash, hash_len) ? -EACCES : 0;
}

int rsa_verify_key(image_sign_info *info, const key_prop *prop, const u8 *sig, u32 sig_len, const u8 *hash,
                   u32 key_len) {
  if (!prop || !sig || !hash || !info->checksum || !info->padding) return -EIO;
  u8 message[kLargestRsaKey / 8];
  // The padding check assumes the algorithm's key length, so the key must have exactly that length.
  if (sig_len != u32(prop->num_bits) / 8 || sig_len > sizeof message || sig_len != key_len) return -EINVAL;

  udevice *dev;
  if (uclass_get_device(UCLASS_MOD_EXP, 0, &dev)) {
    puts("RSA: Can't find Modular Exp implementation\n");
    return -EINVAL;
  }
  if (int ret = rsa_mod_exp(dev, sig, sig_len, prop, message)) return ret;
  return info->padding->verify(info, message, int(key_len), hash, info->checksum->checksum_len);
}

int rsa_verify_with_pkey(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len) {
  key_prop *prop;
  if (int ret = rsa_gen_key_prop(info->key, info->keylen, &prop)) return ret;
  int ret = rsa_verify_key(info, prop, sig, sig_len, hash, info->crypto->key_len);
  rsa_free_key_prop(prop);
  return ret;
}

int rsa_verify_with_keynode(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len, int node) {
  // A failed fdt_subnode_offset() ends up here, so a hint at a missing node counts as one more key
  // that does not fit.
  if (node < 0) return -EBADF;
  const void *tree = info->fdt_blob;
  auto cell = [&](const char *name) {
    int length;
    auto *value = static_cast<const be32 *>(fdt_getprop(tree, node, name, &length));
    return value && length >= 4 ? u32{*value} : 0;
  };
  int length;
  auto *algo = static_cast<const char *>(fdt_getprop(tree, node, "algo", &length));
  // The property's length includes the final null, hence the + 1. A longer name that merely starts
  // the same is refused.
  if (!algo || length != int(strlen(info->name) + 1) || memcmp(algo, info->name, length)) return -EFAULT;

  key_prop prop{.n0inv = cell("rsa,n0-inverse"), .num_bits = int(cell("rsa,num-bits"))};
  int modulus_length, rr_length;
  prop.public_exponent = fdt_getprop(tree, node, "rsa,exponent", &length);
  // exp_len below promises eight bytes, so a shorter property must not be pointed to.
  if (prop.public_exponent && length < int(sizeof(u64))) prop.public_exponent = nullptr;
  prop.exp_len = sizeof(u64);
  prop.modulus = fdt_getprop(tree, node, "rsa,modulus", &modulus_length);
  prop.rr = fdt_getprop(tree, node, "rsa,r-squared", &rr_length);
  // rsa_verify_key() sees num_bits but not the length of the properties. For 2048 bits, both must
  // have at least 256 bytes.
  if (prop.num_bits <= 0 || !prop.modulus || !prop.rr || std::min(modulus_length, rr_length) < prop.num_bits / 8)
    return -EFAULT;
  return rsa_verify_key(info, &prop, sig, sig_len, hash, info->crypto->key_len);
}

int rsa_verify_hash(image_sign_info *info, const u8 *hash, const u8 *sig, uint sig_len) {
  if (!info->fdt_blob) return rsa_verify_with_pkey(info, hash, sig, sig_len);
  const void *tree = info->fdt_blob;
  int keys = fdt_subnode_offset(tree, 0, "signature");
  if (keys < 0) return -ENOENT;
  // A required key has no substitute: if it fails, no other node is tried.
  if (info->required_keynode != -1) return rsa_verify_with_keynode(info, hash, sig, sig_len, info->required_keynode);

  char name[100];
  snprintf(name, sizeof name, "key-%s", info->keyname ? info->keyname : "");
  int hinted = fdt_subnode_offset(tree, keys, name);
  int ret = rsa_verify_with_keynode(info, hash, sig, sig_len, hinted), node;
  if (!ret) return 0;
  fdt_for_each_subnode(node, tree, keys) {
    if (node == hinted) continue;
    ret = rsa_verify_with_keynode(info, hash, sig, sig_len, node);
    if (!ret) return 0;
  }
  // This is the error of the last key tried, not necessarily of the hinted one.
  return ret;
}

int rsa_verify(image_sign_info *info, const image_region region[], int region_count, const u8 *sig, uint sig_len) {
  u8 hash[HASH_MAX_DIGEST_SIZE];
  if (info->checksum->checksum_len > std::min(info->crypto->key_len, int(sizeof hash))) return -EINVAL;
  if (info->checksum->calculate(info->checksum->name, region, region_count, hash)) return -EINVAL;
  return rsa_verify_hash(info, hash, sig, sig_len);
}

// key_len is in bytes: 2048 / 8 = 256. rsa_verify_key() refuses signatures and keys of another
// length.
CRYPTO_ALGO(rsa2048) = {.name = "rsa2048", .key_len = 256, .verify = rsa_verify};
CRYPTO_ALGO(rsa3072) = {.name = "rsa3072", .key_len = 384, .verify = rsa_verify};
CRYPTO_ALGO(rsa4096) = {.name = "rsa4096", .key_len = 512, .verify = rsa_verify};
PADDING_ALGO(pkcs_15) = {.name = "pkcs-1.5", .verify = padding_pkcs_15_verify};

}  // namespace tarn
