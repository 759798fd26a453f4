// Checks the images in a FIT image against their hashes and the required signatures.
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "common/console/console.h"
#include "common/hash/hash.h"
#include "common/text/format.h"
#include "fit_private.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Returns null if the hash is correct, otherwise an error message.
const char *check_hash(const void *fit, int noffset, const void *data, size_t size) {
  const char *algo;
  if (fit_image_hash_get_algo(fit, noffset, &algo)) return "Can't get hash algo property";
  printf("%s", algo);

  int length;
  auto *ignore = static_cast<const be32 *>(fdt_getprop(fit, noffset, "qtarn-ignore", &length));
  // Only a property of exactly one nonzero cell skips the check. Null then counts as a correct
  // hash, so the caller goes on to print "+ ".
  if (ignore && length == sizeof *ignore && *ignore) {
    puts("-skipped ");
    return nullptr;
  }
  u8 *expected, digest[HASH_MAX_DIGEST_SIZE];
  int expected_length, digest_length;
  if (fit_image_hash_get_value(fit, noffset, &expected, &expected_length)) return "Can't get hash value property";
  if (calculate_hash(data, int(size), algo, digest, &digest_length)) return "Unsupported hash algorithm";
  // The lengths must agree before memcmp, which would otherwise read beyond a shorter stored
  // value. A sha256 digest, for example, needs 32 stored bytes.
  if (digest_length != expected_length) return "Bad hash value len";
  return memcmp(digest, expected, digest_length) ? "Bad hash value" : nullptr;
}

}  // namespace

// Only the start of the name counts, so "hash-1" and "hash-2" are both hash nodes.
bool fit_is_hash_node(const char *name) { return !strncmp(name, "hash", 4); }
bool fit_is_signature_node(const char *name) { return !strncmp(name, "signature", 9); }

// The result is not null, so callers can pass it straight to strchr or strncmp, even with the
// negative offset that ends a walk.
const char *fit_node_name(const void *fit, int noffset) {
  const char *name = noffset < 0 ? nullptr : fdt_get_name(fit, noffset, nullptr);
  return name ? name : "";
}

// The text starts with " error!" because it continues a line on which the algorithm may already
// stand.
void fit_report_node_error(const void *fit, const char *message, int noffset, int parent, const char *kind) {
  printf(" error!\n%s for '%s' hash node in '%s' %s node\n", message, fit_node_name(fit, noffset),
         fit_node_name(fit, parent), kind);
}

// `value` needs room for the digest of the named algorithm; check_hash provides
// HASH_MAX_DIGEST_SIZE bytes.
int calculate_hash(const void *data, int data_len, const char *name, u8 *value, int *value_len) {
  const hash_algo *algo;
  if (hash_lookup_algo(name, &algo)) return -1;
  algo->hash_func_ws(static_cast<const u8 *>(data), data_len, value, algo->chunk_size);
  *value_len = algo->digest_size;
  return 0;
}

// Returns 1 if the image is good and 0 if not, unlike the signature functions, where 0 means
// success. Required signatures come first, then each hash must match.
int fit_image_verify_with_data(const void *fit, int image_noffset, const void *key_blob, const void *data,
                               size_t size) {
  auto refuse = [&](const char *message, int noffset) {
    fit_report_node_error(fit, message, noffset, image_noffset, "image");
    return 0;
  };
  // Cleared once a required key has verified the image; the loop below then leaves the signatures
  // alone and checks only hashes.
  int check_signatures = 1, noffset;
  if (fit_image_verify_required_sigs(fit, image_noffset, data, size, key_blob, &check_signatures))
    return refuse("Unable to verify required signature", 0);

  fdt_for_each_subnode(noffset, fit, image_noffset) {
    const char *name = fit_node_name(fit, noffset), *error;
    if (fit_is_hash_node(name)) {
      if ((error = check_hash(fit, noffset, data, size))) return refuse(error, noffset);
      puts("+ ");
    } else if (fit_is_signature_node(name) && check_signatures) {
      // No key requires this signature, so a failure is only reported.
      puts(fit_image_check_sig(fit, noffset, data, size, key_blob, -1, &error) ? "- " : "+ ");
    }
  }
  // A damaged tree also ends the loop, perhaps before all hashes were seen, so reaching the end is
  // not enough to accept the image.
  if (fit_tree_is_corrupt(noffset)) return refuse("Corrupted or truncated tree", noffset);
  return 1;
}

// Finds the payload and checks it with the keys in the loader's own tree. Both failures before
// that share the message at the end.
int fit_image_verify(const void *fit, int image_noffset) {
  const char *name = fit_node_name(fit, image_noffset), *error;
  const void *data;
  size_t size;
  if (strchr(name, '@')) {
    error = "Node name contains @";
  } else if (fit_image_get_data_and_size(fit, image_noffset, &data, &size)) {
    error = "Can't get image data/size";
  } else {
    return fit_image_verify_with_data(fit, image_noffset, gd->fdt_blob, data, size);
  }
  printf("error!\n%s in '%s' image node\n", error, name);
  return 0;
}

// Stops at the first bad image and returns 0; the images after it are not checked.
int fit_all_image_verify(const void *fit) {
  int images = fdt_path_offset(fit, "/images"), noffset;
  if (images < 0) {
    printf("Can't find images parent node '%s' (%s)\n", "/images", fdt_strerror(images));
    return 0;
  }
  printf("## Checking hash(es) for FIT Image at %08lx ...\n", ulong(fit));
  uint count = 0;
  fdt_for_each_subnode(noffset, fit, images) {
    printf("   Hash(es) for Image %u (%s): ", count++, fit_node_name(fit, noffset));
    if (!fit_image_verify(fit, noffset)) return 0;
    puts("\n");
  }
  return 1;
}

}  // namespace tarn
