// Index nodes in memory: reading, searching, stepping.
#include "tnc.h"

#include <algorithm>

#include "fs/ubifs/node_io.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Reads index nodes from flash when a search or a step first reaches them, and keeps them as a
// tree of znodes below c->zroot. ubifs_load_znode links a node to its branch only after read_znode
// has accepted it, so searches can rely on sorted keys and on levels that fall by one.
// ubifs_lookup_level0 yields a position in a level 0 node, from which ubifs_tnc_next and
// ubifs_tnc_prev climb and descend to the neighbours.
constexpr int UBIFS_MAX_LEVELS = 512;
constexpr char kReader[] = "read_znode";

// Returns 0, or the number of the violated rule, which error messages show.
int check_branch(const ubifs_info *c, const ubifs_zbranch &zbr, int level, int slot) {
  uint type = zbr.key.type();
  // Branches above level 0 lead to index nodes. At level 0 the key type selects the range, capped
  // so that an invalid type, which is rejected only further down, stays inside the table.
  const ubifs_node_range &range = c->ranges[level ? uint(UBIFS_IDX_NODE) : std::min(type, uint(UBIFS_XENT_NODE))];
  bool in_place = c->in_main_area(zbr.lnum) && zbr.offs >= 0 && zbr.offs % 8 == 0 && zbr.len >= 0 &&
                  s64{zbr.offs} + zbr.len <= c->leb_size;
  if (!in_place || (level && !range.holds(zbr.len))) {
    ubifs_err(c, kReader, "bad branch %d", slot);
    return 2;
  }
  if (type > UBIFS_XENT_KEY) {
    ubifs_err(c, kReader, "bad key type at slot %d: %d", slot, int(type));
    return 3;
  }
  if (range.holds(zbr.len)) return 0;
  ubifs_err(c, kReader, "bad target node (type %d) length (%d)", int(type), zbr.len);
  ubifs_err(c, kReader, "have to be in range of %d-%d", range.min_len, range.max_len);
  return 5;
}

int check_order(const ubifs_info *c, ubifs_znode *znode) {
  for (int i = 0; i + 1 < znode->child_cnt; ++i) {
    const ubifs_key &key = znode->zbranch()[i].key, &next = znode->zbranch()[i + 1].key;
    if (key > next) {
      ubifs_err(c, kReader, "bad key order (keys %d and %d)", i, i + 1);
      return 6;
    }
    // Different names can have the same hash, so equal keys are allowed if they are hashed.
    if (key == next && !key.is_hashed()) {
      ubifs_err(c, kReader, "keys %d and %d are not hashed but equivalent", i, i + 1);
      return 7;
    }
  }
  return 0;
}

// Fills the znode from an index node. Its checksum is right, but its contents may still be invalid.
int read_znode(const ubifs_info *c, const ubifs_idx_node *idx, const ubifs_znode *parent, ubifs_znode *znode) {
  int child_cnt = idx->child_cnt, level = idx->level;
  size_t room = (idx->ch.len - sizeof(ubifs_idx_node)) / sizeof(ubifs_branch);
  // The branches must fit into the node that was read and into the znode, which has room for
  // c->fanout of them. As the level must be one below the parent's, a descent ends at level 0.
  if (!child_cnt || child_cnt > c->fanout || size_t(child_cnt) > room || level > UBIFS_MAX_LEVELS ||
      (parent && level != parent->level - 1)) {
    ubifs_err(c, kReader, "current fanout %d, branch count %d", c->fanout, child_cnt);
    ubifs_err(c, kReader, "max levels %d, znode level %d", UBIFS_MAX_LEVELS, level);
    return 1;
  }
  znode->level = level;
  znode->child_cnt = child_cnt;
  auto *branches = reinterpret_cast<const ubifs_branch *>(idx + 1);
  for (int i = 0; i < child_cnt; ++i) {
    ubifs_zbranch &zbr = znode->zbranch()[i];
    zbr.key = branches[i].key.value();
    zbr.lnum = int(branches[i].lnum);
    zbr.offs = int(branches[i].offs);
    zbr.len = int(branches[i].len);
    if (int broken = check_branch(c, zbr, level, i)) return broken;
  }
  return check_order(c, znode);
}

// Descends to level 0 along the first or the last branches.
int descend(ubifs_info *c, ubifs_znode *znode, bool first, ubifs_tnc_position *at) {
  while (!is_error(znode) && znode->level) znode = ubifs_get_znode(c, znode, first ? 0 : znode->child_cnt - 1);
  // `at` changes only on success.
  if (is_error(znode)) return pointer_error(znode);
  *at = {znode, first ? 0 : znode->child_cnt - 1};
  return 0;
}

void destroy_subtree(ubifs_znode *znode) {
  for (int i = 0; i < znode->child_cnt; ++i) {
    ubifs_zbranch &zbr = znode->zbranch()[i];
    if (!znode->level) free(zbr.leaf);
    else if (zbr.znode) destroy_subtree(zbr.znode);
  }
  free(znode);
}

}  // namespace

ubifs_znode *ubifs_load_znode(ubifs_info *c, ubifs_zbranch *zbr, ubifs_znode *parent, int iip) {
  HeapPtr<ubifs_idx_node> idx{static_cast<ubifs_idx_node *>(malloc(size_t(c->max_idx_node_sz)))};
  // Room for the full fanout lets branches be inserted later, and the zeroed links mark children
  // as not read yet.
  size_t size = sizeof(ubifs_znode) + size_t(c->fanout) * sizeof(ubifs_zbranch);
  HeapPtr<ubifs_znode> znode{static_cast<ubifs_znode *>(calloc(1, size))};
  if (!idx || !znode) return error_pointer<ubifs_znode>(-ENOMEM);

  if (int err = ubifs_read_node(c, idx.get(), UBIFS_IDX_NODE, zbr->len, zbr->lnum, zbr->offs)) {
    return error_pointer<ubifs_znode>(err);
  }
  int broken = read_znode(c, idx.get(), parent, znode.get());
  // Each node is read only once, so the total can't exceed the size of the main area. In a damaged index, several
  // branches may lead to the same node, and reading it for each of them could take forever.
  c->idx_bytes_read += zbr->len;
  if (!broken && c->idx_bytes_read > c->main_bytes) broken = 1;
  if (broken) {
    ubifs_err(c, kReader, "bad indexing node at LEB %d:%d, error %d", zbr->lnum, zbr->offs, broken);
    return error_pointer<ubifs_znode>(-EINVAL);
  }
  znode->parent = parent;
  znode->iip = iip;
  return zbr->znode = znode.release();
}

int ubifs_search_zbranch(ubifs_znode *znode, const ubifs_key &key, int *n) {
  const ubifs_zbranch *begin = znode->zbranch(), *end = begin + znode->child_cnt;
  auto *found =
      std::lower_bound(begin, end, key, [](const ubifs_zbranch &zbr, const ubifs_key &k) { return zbr.key < k; });
  // With keys 10, 20, 20 and 30, a search for 20 returns 1 with slot 1, the first of the two. 25
  // returns 0 with slot 2, and 5 returns 0 with -1.
  bool equal = found != end && found->key == key;
  *n = int(found - begin) - !equal;
  return equal;
}

int ubifs_lookup_level0(ubifs_info *c, const ubifs_key &key, ubifs_tnc_position *at) {
  ubifs_znode *znode = c->zroot.znode ? c->zroot.znode : ubifs_load_znode(c, &c->zroot, nullptr, 0);
  int found, n;
  // A key before the first branch gives -1, and the search still descends into branch 0.
  for (;; znode = ubifs_get_znode(c, znode, std::max(n, 0))) {
    if (is_error(znode)) return pointer_error(znode);
    found = ubifs_search_zbranch(znode, key, &n);
    if (!znode->level) break;
  }
  *at = {znode, n};
  if (found || n != -1 || !key.is_hashed()) return found;

  // Entries with the same hash may begin in the node before the one that the search has led to.
  ubifs_tnc_position before = *at;
  // The step is made on a copy: without a match, `at` must stay before the first key of its node,
  // where the key would be inserted.
  int err = ubifs_tnc_prev(c, &before);
  if (err) return err == -ENOENT ? 0 : err;
  if (before.branch().key != key) return 0;
  *at = before;
  return 1;
}

int ubifs_tnc_next(ubifs_info *c, ubifs_tnc_position *at) {
  ubifs_znode *znode = at->znode;
  int n = at->n + 1;
  if (n < znode->child_cnt) {
    at->n = n;
    return 0;
  }
  // Past the last slot, the walk goes on behind the node's own branch in its parent, and higher up
  // if that was the last one too. If even the root has no further branch, `at` stays unchanged.
  while (n >= znode->child_cnt) {
    if (!znode->parent) return -ENOENT;
    n = znode->iip + 1;
    znode = znode->parent;
  }
  return descend(c, ubifs_get_znode(c, znode, n), true, at);
}

int ubifs_tnc_prev(ubifs_info *c, ubifs_tnc_position *at) {
  ubifs_znode *znode = at->znode;
  int n = at->n - 1;
  if (n >= 0) {
    at->n = n;
    return 0;
  }
  // Mirrors ubifs_tnc_next. A position with n = -1 arrives here with -2 and leaves its node in the
  // same way.
  while (n < 0) {
    if (!znode->parent) return -ENOENT;
    n = znode->iip - 1;
    znode = znode->parent;
  }
  return descend(c, ubifs_get_znode(c, znode, n), false, at);
}

// Changes made in memory are lost with the nodes, and positions that point into the tree become
// invalid.
void ubifs_tnc_close(ubifs_info *c) {
  if (c->zroot.znode) destroy_subtree(c->zroot.znode);
  c->zroot.znode = nullptr;
  ubifs_free_old_idx(c);
}

}  // namespace tarn
