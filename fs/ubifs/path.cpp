// Finds the inode of a path.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "files.h"
#include "fs/ubifs/index/tnc.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr size_t kLongestPath = 127, kLongestTarget = 63;
constexpr int kMostLinks = 9;
constexpr u32 kDeepestPath = 128;

u32 key_hash(u32 hash) {
  hash &= UBIFS_S_KEY_BLOCK_MASK;
  return hash <= 2 ? hash + 3 : hash;  // the lowest values are for "." and ".."
}

u32 key_r5_hash(std::string_view name) {
  u32 a = 0;
  // The characters are taken as signed, so that the hash doesn't depend on the platform's char.
  // For "a" (97), it is (97 * 16 + 6) * 11 = 17138.
  for (char c : name) a = (a + u32(s8(c)) * 16 + u32(s8(c) >> 4)) * 11;
  return key_hash(a);
}

u32 key_test_hash(std::string_view name) {
  le32 first{};
  // A name shorter than four bytes is padded with zeros: "ab" gives 0x6261.
  memcpy(&first, name.data(), std::min(name.size(), sizeof first));
  return key_hash(first);
}

std::expected<u32, int> ubifs_finddir(ubifs_info *c, u32 directory, std::string_view name) {
  u32 hash = c->key_hash_type ? key_test_hash(name) : key_r5_hash(name);
  ubifs_dent_result dent = ubifs_tnc_locate_nm(c, {directory, UBIFS_DENT_KEY, hash}, name);
  if (!dent) return std::unexpected{dent.error()};
  return u32((*dent)->inum);
}

}  // namespace

std::expected<u32, int> ubifs_findfile(ubifs_info *c, const char *filename) {
  char path[kLongestPath + 1], rebuilt[kLongestPath + 1];
  if (strlcpy(path, filename, sizeof path) >= sizeof path) return std::unexpected{-ENAMETOOLONG};
  u32 way[kDeepestPath + 1] = {UBIFS_ROOT_INO}, depth = 0;  // the inodes from the root on, to resolve ".."
  int links = 0;
  for (const char *rest = path;;) {
    rest += strspn(rest, "/");
    if (!*rest) return way[depth];
    std::string_view name{rest, strcspn(rest, "/")};
    rest += name.size();
    if (name == ".") continue;
    if (name == "..") {
      if (depth) depth--;
      continue;
    }
    auto inum = ubifs_finddir(c, way[depth], name);
    if (!inum) return inum;
    ubifs_inode inode;
    if (int err = ubifs_iget(c, *inum, &inode)) return std::unexpected{err};
    if (!inode.is_link()) {
      bool goes_on = rest[strspn(rest, "/")];
      // A file may only be the last component, so "file/.." fails too.
      if (goes_on && !inode.is_directory()) return std::unexpected{-ENOENT};
      // Relative links keep the depth, so it can outgrow what one path could hold.
      if (depth == kDeepestPath) return std::unexpected{-ENAMETOOLONG};
      way[++depth] = *inum;
      continue;
    }
    // Nine links are followed, and the tenth fails, which also ends a link to itself.
    if (links++ == kMostLinks) {
      puts("Symlink recursion, aborting\n");
      return std::unexpected{-ELOOP};
    }
    const char *target = inode.target.get();
    if (strlen(target) > kLongestTarget) return std::unexpected{-ENAMETOOLONG};
    // `rest` is empty or starts with a slash: target "b/c" and rest "/d" give "b/c/d". It points
    // into `path`, so the result is built in another buffer.
    if (snprintf(rebuilt, sizeof rebuilt, "%s%s", target, rest) >= int(sizeof rebuilt))
      return std::unexpected{-ENAMETOOLONG};
    strlcpy(path, rebuilt, sizeof path);
    rest = path;
    // The link itself isn't in `way`, so a relative target starts at the directory of the link.
    if (*target == '/') depth = 0;
  }
}

}  // namespace tarn
