// Signatures of images and configurations in a FIT image. The keys, and which of them are required, are stored in the
// loader's own device tree; anything in the FIT image may come from an attacker.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>
#include <string_view>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "common/console/console.h"
#include "common/heap/growing_array.h"
#include "common/text/format.h"
#include "fit_private.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// 256 MiB. A tree within this limit has offsets and sizes far below the range of an int, to which
// check_config_signature converts the region sizes.
constexpr u32 kLargestFit = 0x10000000;
constexpr int kMostHashedNodes = 100;
constexpr int kLongestPath = 200;
// For the maximum of 100 nodes this gives 720 regions.
constexpr int most_regions(int nodes) { return 7 * nodes + 20; }

// Not signed directly: the hash in each image node covers the payload, wherever it is stored.
constexpr const char *exc_prop[] = {"data", "data-size", "data-position", "data-offset"};

// Fills `info` from the signature node and returns null, or returns an error message. Both the
// image and the configuration check start with it, so the size limit is applied before either of
// them hashes anything.
const char *setup_verify(image_sign_info &info, const void *fit, int noffset, int required_keynode,
                         const void *key_blob) {
  if (fdt_totalsize(fit) > kLargestFit) return "Total size too large";
  const char *algo;
  if (fit_image_hash_get_algo(fit, noffset, &algo)) return "Can't get hash algo property";
  const char *padding = fit_text(fit, noffset, "padding");
  // The members not named here, `key` and `keylen`, become zero, which leaves `fdt_blob` as the
  // source of the keys.
  info = {
      .keyname = fit_text(fit, noffset, "key-name-hint"),
      .fit = fit,
      .node_offset = noffset,
      .name = algo,
      .checksum = image_get_checksum_algo(algo),
      .padding = image_get_padding_algo(padding ? padding : "pkcs-1.5"),
      .crypto = image_get_crypto_algo(algo),
      .fdt_blob = key_blob,
      .required_keynode = required_keynode,
  };
  // Printed before the lookups are judged, so the user also sees the name of an algorithm that is
  // then refused.
  printf("%s:%s", algo, info.keyname ? info.keyname : "");
  // Each lookup returns null for a name it does not know. "sha256" without a comma, for example,
  // yields neither a checksum nor a crypto algorithm.
  return info.checksum && info.crypto && info.padding ? nullptr : "Unknown signature algorithm";
}

// The paths point into the FIT image itself, so they are valid only as long as it stays in place.
struct HashedNodes {
  const char *paths[kMostHashedNodes];
  int count = 0;
};

// The property is a list of strings, each with its own terminator. For "/" followed by
// "/images/kernel-1", the second path starts at byte 2.
const char *read_hashed_nodes(const void *fit, int noffset, HashedNodes &nodes) {
  int length;
  auto *text = static_cast<const char *>(fdt_getprop(fit, noffset, "hashed-nodes", &length));
  if (!text || length <= 0) return "Can't get hashed-nodes property";
  // With a null as the last byte, strlen in the loop below cannot run past the end of the
  // property.
  if (text[length - 1]) return "hashed-nodes property must be null-terminated";
  for (const char *path = text; path < text + length; path += strlen(path) + 1) {
    // Tested before the entry is stored: the 100th path still fits, the 101st is refused.
    if (nodes.count == kMostHashedNodes) return "Number of hashed nodes exceeds maximum";
    nodes.paths[nodes.count++] = path;
  }
  return nullptr;
}

// The rest of the path must equal the name exactly, so a subnode such as
// "/configurations/conf-1/signature" does not match "conf-1".
bool is_configuration(std::string_view path, const char *name) {
  constexpr std::string_view folder = "/configurations/";
  return path.starts_with(folder) && path.substr(folder.size()) == name;
}

// Whether the boot would look for nodes at a path from "hashed-nodes". The signature covers neither that list nor the
// full path of each node: an attacker could move the signed nodes to where the boot never looks, list their new paths,
// and put unsigned nodes in their place.
bool boot_looks_at(std::string_view path, const char *config_name) {
  if (path == "/" || path == "/images" || path == "/configurations" || is_configuration(path, config_name)) return true;
  constexpr std::string_view folder = "/images/";
  if (!path.starts_with(folder)) return false;
  path.remove_prefix(folder.size());
  size_t slash = path.find('/');
  // No further slash: the path names an image node itself, such as "/images/kernel-1".
  if (slash == path.npos) return !path.empty();
  std::string_view child = path.substr(slash + 1);
  // Below an image, only direct hash and cipher subnodes are accepted: "/images/kernel-1/hash-1"
  // passes, "/images/kernel-1/hash-1/x" does not. A slash at position 0 would mean an empty image
  // name.
  return slash && child.find('/') == child.npos && (child.starts_with("hash") || child.starts_with("cipher"));
}

// Finds the signed first part of the strings block.
bool read_hashed_strings(const void *fit, int noffset, fdt_region &strings) {
  int length;
  auto *cells = static_cast<const be32 *>(fdt_getprop(fit, noffset, "hashed-strings", &length));
  // libfdt sets a negative length if the property is missing, so this test also keeps `cells` from
  // being read when null. The second cell is the number of bytes to hash and may not exceed the
  // strings block.
  if (length != 8 || cells[1] > fdt_size_dt_strings(fit)) return false;
  strings = {fdt_off_dt_strings(fit), cells[1]};
  return true;
}

// Returns null if the signature at `noffset` is good for the configuration at `conf_noffset`,
// otherwise a message. The listed paths are vetted first; only then are they turned into regions
// of the tree and given to the crypto algorithm.
const char *check_config_signature(const void *fit, int noffset, int conf_noffset, const void *key_blob,
                                   int required_keynode) {
  constexpr const char *kCannotHash = "Failed to hash configuration";
  image_sign_info info;
  if (const char *error = setup_verify(info, fit, noffset, required_keynode, key_blob)) return error;
  u8 *value;
  int value_length;
  if (fit_image_hash_get_value(fit, noffset, &value, &value_length)) return "Can't get hash value property";

  HashedNodes nodes;
  if (const char *error = read_hashed_nodes(fit, noffset, nodes)) return error;
  std::span paths{nodes.paths, size_t(nodes.count)};
  const char *config_name = fit_node_name(fit, conf_noffset);
  // A signature that covers only other nodes says nothing about the configuration that is about to
  // boot.
  if (!std::ranges::any_of(paths, [&](const char *path) { return is_configuration(path, config_name); }))
    return "Selected config not in hashed nodes";
  if (!std::ranges::all_of(paths, [&](const char *path) { return boot_looks_at(path, config_name); }))
    return kCannotHash;

  fdt_region pieces[most_regions(kMostHashedNodes)];
  char path[kLongestPath];
  // One entry is held back for the strings block. With 3 nodes, most_regions gives 41, so the
  // search may fill 40.
  int room = most_regions(nodes.count) - 1;
  int count = fdt_find_regions(fit, nodes.paths, nodes.count, exc_prop, std::size(exc_prop), pieces, room, path,
                               sizeof path, false);
  if (count < 0) return kCannotHash;
  if (!count) return "No data to hash";
  // The search returns the full number of regions even if it could not store them all, so a count
  // beyond `room` would include entries that were not written.
  if (count >= room) return "Too many hash regions";
  // The search was told not to add the strings block. It is appended here as the last region, and
  // `count` grows only if the property exists.
  if (fdt_getprop(fit, noffset, "hashed-strings", nullptr) && !read_hashed_strings(fit, noffset, pieces[count++]))
    return kCannotHash;

  // On the heap: the array can take 11 KiB, and images may have been loaded just 16 KiB below the stack pointer.
  GrowingArray<image_region> regions;
  // Offsets in the tree become addresses here. If the array cannot grow, the check fails rather
  // than hash only some of the regions.
  for (auto [offset, size] : std::span{pieces, size_t(count)})
    if (!regions.add({static_cast<const u8 *>(fit) + offset, int(size)})) return kCannotHash;
  return info.crypto->verify(&info, regions.begin(), count, value, value_length) ? "Verification failed" : nullptr;
}

// The result is negative if the tree has no "signature" node; the callers then treat no key as
// required.
int find_keys(const void *key_blob) { return fdt_subnode_offset(key_blob, 0, "signature"); }

bool is_required(const void *key_blob, int key, std::string_view kind) {
  const char *required = fit_text(key_blob, key, "required");
  return required && required == kind;
}

int failed_required(const void *key_blob, int key) {
  printf("Failed to verify required signature '%s'\n", fit_node_name(key_blob, key));
  return -1;
}

// Tries the signatures of one image against a single key and stops at the first that verifies. A
// bad signature is not fatal by itself, as another one may be made with this key.
bool image_verified_by(const void *fit, int image_noffset, const void *data, size_t size, const void *key_blob,
                       int key) {
  int noffset;
  fdt_for_each_subnode(noffset, fit, image_noffset) {
    const char *name = fit_node_name(fit, noffset), *error;
    // libfdt lets a name without a unit address match a node that has one, so names with '@' would
    // be ambiguous. One such subnode refuses the image.
    if (strchr(name, '@')) {
      fit_report_node_error(fit, "Node name contains @", noffset, image_noffset, "image");
      return false;
    }
    if (!fit_is_signature_node(name)) continue;
    bool good = !fit_image_check_sig(fit, noffset, data, size, key_blob, key, &error);
    puts(good ? "+ " : "- ");
    if (good) return true;
  }
  // The walk also ends with a negative offset after the last subnode, so the error code has to
  // tell the two cases apart. The result is false in both.
  if (fit_tree_is_corrupt(noffset))
    fit_report_node_error(fit, "Corrupted or truncated tree", noffset, image_noffset, "image");
  return false;
}

// Like image_verified_by, but for a configuration, and every failure is reported. `error` keeps
// its first text if there is no signature at all; otherwise it holds the reason of the last failed
// check.
bool config_verified_by(const void *fit, int conf_noffset, const void *key_blob, int key) {
  const char *error = "No 'signature' subnode found";
  int noffset, last = -1;
  fdt_for_each_subnode(noffset, fit, conf_noffset) {
    if (!fit_is_signature_node(fit_node_name(fit, noffset))) continue;
    last = noffset;
    bool good = !fit_config_check_sig(fit, noffset, conf_noffset, key_blob, key, &error);
    puts(good ? "+ " : "- ");
    if (good) return true;
  }
  if (fit_tree_is_corrupt(noffset)) error = "Corrupted or truncated tree";
  fit_report_node_error(fit, error, last, conf_noffset, "config");
  return false;
}

}  // namespace

int fit_image_check_sig(const void *fit, int noffset, const void *data, size_t size, const void *key_blob,
                        int required_keynode, const char **err_msgp) {
  image_sign_info info;
  u8 *value;
  int value_length;
  *err_msgp = setup_verify(info, fit, noffset, required_keynode, key_blob);
  if (*err_msgp) return -1;
  if (fit_image_hash_get_value(fit, noffset, &value, &value_length)) {
    *err_msgp = "Can't get hash value property";
    return -1;
  }
  // The payload is hashed as a single region, whereas a configuration is hashed as many pieces of
  // the tree.
  image_region region{data, int(size)};
  if (!info.crypto->verify(&info, &region, 1, value, value_length)) return 0;
  *err_msgp = "Verification failed";
  return -1;
}

// Each key marked as required for "image" must verify the image; the first that does not ends the
// check. "required-mode" is not consulted here.
int fit_image_verify_required_sigs(const void *fit, int image_noffset, const void *data, size_t size,
                                   const void *key_blob, int *no_sigsp) {
  int keys = find_keys(key_blob), key;
  // Without keys nothing is required. `no_sigsp` stays as it was, so the caller still tries the
  // signatures it finds.
  if (keys < 0) return 0;
  fdt_for_each_subnode(key, key_blob, keys) {
    if (!is_required(key_blob, key, "image")) continue;
    if (!image_verified_by(fit, image_noffset, data, size, key_blob, key)) return failed_required(key_blob, key);
    *no_sigsp = 0;
  }
  return 0;
}

// `err_msgp` is written only on failure, which lets config_verified_by keep its earlier message.
int fit_config_check_sig(const void *fit, int noffset, int conf_noffset, const void *key_blob, int required_keynode,
                         const char **err_msgp) {
  const char *error = check_config_signature(fit, noffset, conf_noffset, key_blob, required_keynode);
  if (!error) return 0;
  *err_msgp = error;
  return -1;
}

bool fit_requires_signature(const char *kind) {
  const void *key_blob = gd->fdt_blob;
  int keys = find_keys(key_blob), key;
  if (keys < 0) return false;
  fdt_for_each_subnode(key, key_blob, keys) if (is_required(key_blob, key, kind)) return true;
  return false;
}

// Suppose two keys are required, and the first fails while the second verifies. By default the
// result is -1 at the first key; in "any" mode the loop goes on and returns 0 at the second.
int fit_config_verify(const void *fit, int conf_noffset) {
  const void *key_blob = gd->fdt_blob;
  const char *name = fit_node_name(fit, conf_noffset);
  if (strchr(name, '@')) {
    printf("Configuration node '%s' contains '@'\n", name);
    return -1;
  }
  int keys = find_keys(key_blob), key;
  if (keys < 0) return 0;
  const char *mode = fit_text(key_blob, keys, "required-mode");
  // A missing "required-mode", or one with another value, means that all required keys must
  // verify.
  bool any_suffices = mode && !strcmp(mode, "any"), required = false;
  fdt_for_each_subnode(key, key_blob, keys) {
    if (!is_required(key_blob, key, "conf")) continue;
    required = true;
    if (config_verified_by(fit, conf_noffset, key_blob, key)) {
      if (any_suffices) return 0;
    } else if (!any_suffices) {
      return failed_required(key_blob, key);
    }
  }
  // In the default mode a failure has already returned, so getting here means success. In "any"
  // mode it means that no required key verified, unless none was required.
  if (!required || !any_suffices) return 0;
  puts("Failed to verify 'any' of the required signature(s)\n");
  return -1;
}

}  // namespace tarn
