// Signatures of FIT images and their configurations, checked against the keys in the loader's own device tree.
#pragma once

#include "common/hash/hash.h"
#include "lib/containers/linker_list.h"
#include "lib/types.h"

namespace tarn {

struct image_sign_info;

struct checksum_algo {
  const char *name;
  int checksum_len;
  int der_len;
  const u8 *der_prefix;  // precedes the digest in a signature
  int (*calculate)(const char *name, const image_region region[], int region_count, u8 *checksum);
};

struct crypto_algo {
  const char *name;
  int key_len;  // in bytes
  int (*verify)(image_sign_info *info, const image_region region[], int region_count, const u8 *sig, uint sig_len);
};
LINKER_LIST(crypto_algo, cryptos)
#define CRYPTO_ALGO(entry) LINKER_LIST_ENTRY(::tarn::crypto_algo, cryptos, entry)

struct padding_algo {
  const char *name;
  int (*verify)(image_sign_info *info, const u8 *msg, int msg_len, const u8 *hash, int hash_len);
};
LINKER_LIST(padding_algo, paddings)
#define PADDING_ALGO(entry) LINKER_LIST_ENTRY(::tarn::padding_algo, paddings, entry)

// One check: the signature, how it was made, and the keys that may have made it.
struct image_sign_info {
  const char *keyname;  // a hint; may be null
  const void *fit;
  int node_offset;
  const char *name;  // such as "sha256,rsa2048"
  const checksum_algo *checksum;
  const padding_algo *padding;
  const crypto_algo *crypto;
  const void *fdt_blob;  // the tree with the keys; null when `key` holds the only one
  int required_keynode;  // -1 for any key
  const void *key;
  int keylen;
};

const checksum_algo *image_get_checksum_algo(const char *full_name);
const crypto_algo *image_get_crypto_algo(const char *full_name);
const padding_algo *image_get_padding_algo(const char *name);

// Verifies a configuration with all keys that the control tree marks as required, or with any one of them if its
// "required-mode" is "any". Returns 0 or -1.
[[nodiscard]] int fit_config_verify(const void *fit, int conf_noffset);
// Clears `no_sigsp` when a required key has verified the image.
[[nodiscard]] int fit_image_verify_required_sigs(const void *fit, int image_noffset, const void *data, size_t size,
                                                 const void *key_blob, int *no_sigsp);

// Whether a key asks for signatures of this kind, "conf" or "image".
bool fit_requires_signature(const char *kind);

// Check one signature; on failure, `err_msgp` receives the reason.
[[nodiscard]] int fit_image_check_sig(const void *fit, int noffset, const void *data, size_t size, const void *key_blob,
                                      int required_keynode, const char **err_msgp);
[[nodiscard]] int fit_config_check_sig(const void *fit, int noffset, int conf_noffset, const void *key_blob,
                                       int required_keynode, const char **err_msgp);

// A piece of a flat tree, counted from its start.
struct fdt_region {
  u32 offset, size;
};

// Finds the pieces that belong to the nodes in `inc`. Of their subnodes only the names are included, unless they are
// listed, too. Returns the number of pieces, even if it exceeds `max_regions`, or a negative libfdt error.
[[nodiscard]] int fdt_find_regions(const void *fdt, const char *const inc[], int inc_count,
                                   const char *const exc_prop[], int exc_prop_count, fdt_region region[],
                                   int max_regions, char *path, int path_len, bool add_string_tab);

}  // namespace tarn
