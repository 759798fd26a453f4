// The index in memory: a tree of index nodes, which are read when they are needed. The replay of the journal changes it
// in memory only.
#pragma once

#include <expected>
#include <string_view>

#include "fs/ubifs/ubifs_info.h"

namespace tarn {

struct ubifs_znode {
  ubifs_znode *parent;
  int level, child_cnt;
  int iip;     // which branch of its parent
  bool dirty;  // differs from the flash, as do all nodes above it
  bool alt;    // its first key has changed, so the old key no longer leads to it

  ubifs_zbranch *zbranch() { return reinterpret_cast<ubifs_zbranch *>(this + 1); }
};

// The position of a key, or of the last one before it. If `n` is -1, the position is before the first key of the node.
struct ubifs_tnc_position {
  ubifs_znode *znode;
  int n;

  ubifs_zbranch &branch() const { return znode->zbranch()[n]; }
};

// --- Searching: these return 1 if found, 0 if not, or a negative error ---

[[nodiscard]] int ubifs_search_zbranch(ubifs_znode *znode, const ubifs_key &key, int *n);
[[nodiscard]] int ubifs_lookup_level0(ubifs_info *c, const ubifs_key &key, ubifs_tnc_position *at);
// These move to the next or previous key, across index nodes. They return 0, or -ENOENT at the end.
[[nodiscard]] int ubifs_tnc_next(ubifs_info *c, ubifs_tnc_position *at);
[[nodiscard]] int ubifs_tnc_prev(ubifs_info *c, ubifs_tnc_position *at);
// Finds a name among entries with the same hash, starting from one of them. Sets the position to that of the name, or
// to the one after which it would be inserted. During the replay, the nodes of some entries may be gone from the flash:
// unless `adding` is set, such an entry is taken for the wanted one if the name isn't found.
[[nodiscard]] int ubifs_resolve_collision(ubifs_info *c, ubifs_tnc_position *at, std::string_view name, bool adding);

ubifs_znode *ubifs_load_znode(ubifs_info *c, ubifs_zbranch *zbr, ubifs_znode *parent, int iip);
// Returns a child node, after reading it if it isn't in memory yet.
inline ubifs_znode *ubifs_get_znode(ubifs_info *c, ubifs_znode *znode, int n) {
  ubifs_zbranch *zbr = &znode->zbranch()[n];
  return zbr->znode ? zbr->znode : ubifs_load_znode(c, zbr, znode, n);
}

// --- Nodes of files: these return 0, -ENOENT or another error ---

// Reads and checks the node that a branch refers to. The second function checks one that was read already; `damaged`
// means that the flash reported uncorrectable errors.
[[nodiscard]] int ubifs_tnc_read_node(const ubifs_info *c, const ubifs_zbranch &zbr, void *node);
[[nodiscard]] int ubifs_tnc_check_node(const ubifs_info *c, const ubifs_zbranch &zbr, const void *node, bool damaged);
// `node` must be large enough for the longest node of the type.
[[nodiscard]] int ubifs_tnc_locate(ubifs_info *c, const ubifs_key &key, void *node);
// Directory entries and extended attributes. The results are valid until the index changes.
using ubifs_dent_result = std::expected<const ubifs_dent_node *, int>;
[[nodiscard]] ubifs_dent_result ubifs_tnc_locate_nm(ubifs_info *c, const ubifs_key &key, std::string_view name);
// Returns the first entry from `key` on that has the same inode and type. If `name` isn't null, returns the first one
// after the entry (key, name).
[[nodiscard]] ubifs_dent_result ubifs_tnc_next_ent(ubifs_info *c, const ubifs_key &key, std::string_view name);
[[nodiscard]] ubifs_dent_result ubifs_tnc_read_entry(ubifs_info *c, ubifs_zbranch *zbr);

// --- Changing. Removing what doesn't exist is no error ---

[[nodiscard]] int ubifs_tnc_add(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len);
[[nodiscard]] int ubifs_tnc_add_nm(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len,
                                   std::string_view name);
[[nodiscard]] int ubifs_tnc_remove(ubifs_info *c, const ubifs_key &key);
[[nodiscard]] int ubifs_tnc_remove_nm(ubifs_info *c, const ubifs_key &key, std::string_view name);
[[nodiscard]] int ubifs_tnc_remove_range(ubifs_info *c, const ubifs_key &from, const ubifs_key &to);
// Removes an inode with its data and extended attributes.
[[nodiscard]] int ubifs_tnc_remove_ino(ubifs_info *c, u32 inum);

void ubifs_tnc_close(ubifs_info *c);
void ubifs_free_old_idx(ubifs_info *c);

}  // namespace tarn
