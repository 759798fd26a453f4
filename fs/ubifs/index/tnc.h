// The index in memory: a tree of index nodes, read where somebody looks. The replay of the journal changes it; nothing
// of that is written back.
#pragma once

#include <expected>
#include <string_view>

#include "fs/ubifs/ubifs_info.h"

namespace tarn {

struct ubifs_znode {
  ubifs_znode *parent;
  int level, child_cnt;
  int iip;     // which branch of its parent
  bool dirty;  // differs from the flash, and so do all above it
  bool alt;    // its first key has changed: by the old one it can no longer be found

  ubifs_zbranch *zbranch() { return reinterpret_cast<ubifs_zbranch *>(this + 1); }
};

// Where a key is, or the last one before it. `n` -1: before the first of the node.
struct ubifs_tnc_position {
  ubifs_znode *znode;
  int n;

  ubifs_zbranch &branch() const { return znode->zbranch()[n]; }
};

// --- Looking: 1 found, 0 not, or a negative error ---

[[nodiscard]] int ubifs_search_zbranch(ubifs_znode *znode, const ubifs_key &key, int *n);
[[nodiscard]] int ubifs_lookup_level0(ubifs_info *c, const ubifs_key &key, ubifs_tnc_position *at);
// The neighbours across index nodes; -ENOENT at the ends.
[[nodiscard]] int ubifs_tnc_next(ubifs_info *c, ubifs_tnc_position *at);
[[nodiscard]] int ubifs_tnc_prev(ubifs_info *c, ubifs_tnc_position *at);
// Among entries with the same hash, from one of them. The position is where the name is or would be inserted behind.
// While replaying, some may be gone from flash; `adding` is about those.
[[nodiscard]] int ubifs_resolve_collision(ubifs_info *c, ubifs_tnc_position *at, std::string_view name, bool adding);

ubifs_znode *ubifs_load_znode(ubifs_info *c, ubifs_zbranch *zbr, ubifs_znode *parent, int iip);
// Reads the child when it is not in memory.
inline ubifs_znode *ubifs_get_znode(ubifs_info *c, ubifs_znode *znode, int n) {
  ubifs_zbranch *zbr = &znode->zbranch()[n];
  return zbr->znode ? zbr->znode : ubifs_load_znode(c, zbr, znode, n);
}

// --- Nodes of files: 0, or -ENOENT and other errors ---

// What a branch leads to. The second form is for a node that was read already, `damaged` when the memory said so.
[[nodiscard]] int ubifs_tnc_read_node(const ubifs_info *c, const ubifs_zbranch &zbr, void *node);
[[nodiscard]] int ubifs_tnc_check_node(const ubifs_info *c, const ubifs_zbranch &zbr, const void *node, bool damaged);
// `node` must have room for the longest node of the type.
[[nodiscard]] int ubifs_tnc_locate(ubifs_info *c, const ubifs_key &key, void *node);
// Directory entries and extended attributes. Valid until the index changes.
using ubifs_dent_result = std::expected<const ubifs_dent_node *, int>;
[[nodiscard]] ubifs_dent_result ubifs_tnc_locate_nm(ubifs_info *c, const ubifs_key &key, std::string_view name);
// The first entry of the owner and type of `key` from there on; with a name (its data not null) the one behind (key,
// name).
[[nodiscard]] ubifs_dent_result ubifs_tnc_next_ent(ubifs_info *c, const ubifs_key &key, std::string_view name);
[[nodiscard]] ubifs_dent_result ubifs_tnc_read_entry(ubifs_info *c, ubifs_zbranch *zbr);

// --- Changing. What is absent is no error when removed ---

[[nodiscard]] int ubifs_tnc_add(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len);
[[nodiscard]] int ubifs_tnc_add_nm(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len,
                                   std::string_view name);
[[nodiscard]] int ubifs_tnc_remove(ubifs_info *c, const ubifs_key &key);
[[nodiscard]] int ubifs_tnc_remove_nm(ubifs_info *c, const ubifs_key &key, std::string_view name);
[[nodiscard]] int ubifs_tnc_remove_range(ubifs_info *c, const ubifs_key &from, const ubifs_key &to);
// With its data and extended attributes.
[[nodiscard]] int ubifs_tnc_remove_ino(ubifs_info *c, u32 inum);

void ubifs_tnc_close(ubifs_info *c);
void ubifs_free_old_idx(ubifs_info *c);

}  // namespace tarn
