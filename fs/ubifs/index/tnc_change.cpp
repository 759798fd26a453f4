// Changes of the index in memory.
#include <algorithm>

#include "lib/error_codes.h"
#include "lprops.h"
#include "tnc.h"

namespace tarn {
namespace {

// The location on the flash of an index node that is no longer part of the tree.
struct ubifs_old_idx {
  rb_node rb;
  int lnum, offs;
};

int insert_old_idx(ubifs_info *c, const ubifs_zbranch &zbr) {
  if (!zbr.len) return 0;  // it has never been on flash
  rb_node **link = &c->old_idx.node, *parent = nullptr;
  while (*link) {
    parent = *link;
    auto *old = container_of<&ubifs_old_idx::rb>(parent);
    if (old->lnum == zbr.lnum && old->offs == zbr.offs) {
      ubifs_err(c, "insert_old_idx", "old idx added twice!");
      return 0;
    }
    bool before = zbr.lnum < old->lnum || (zbr.lnum == old->lnum && zbr.offs < old->offs);
    link = before ? &parent->rb_left : &parent->rb_right;
  }
  auto *old = static_cast<ubifs_old_idx *>(malloc(sizeof(ubifs_old_idx)));
  if (!old) return -ENOMEM;
  old->lnum = zbr.lnum;
  old->offs = zbr.offs;
  rb_link_node(&old->rb, parent, link);
  rb_insert_color(&old->rb, &c->old_idx);
  return 0;
}

// The branch that leads to an index node.
ubifs_zbranch &branch_to(ubifs_info *c, ubifs_znode *znode) {
  return znode->parent ? znode->parent->zbranch()[znode->iip] : c->zroot;
}

// Counts the node that a branch refers to as dirty space.
int add_dirt(ubifs_info *c, const ubifs_zbranch &zbr) {
  return zbr.len ? ubifs_update_one_lp(c, zbr.lnum, LPROPS_NC, zbr.len, 0, 0) : 0;
}

int make_dirty(ubifs_info *c, ubifs_znode *znode) {
  for (; znode && !znode->dirty; znode = znode->parent) {
    znode->dirty = true;
    c->dirty_zn_cnt++;
    if (int err = add_dirt(c, branch_to(c, znode))) return err;
  }
  return 0;
}

void drop_leaf(ubifs_zbranch *zbr) {
  free(zbr->leaf);
  zbr->leaf = nullptr;
}

// After branches have moved, updates the links from their index nodes to the parent.
void adopt_children(ubifs_znode *znode, int from) {
  if (!znode->level) return;
  for (int i = from; i < znode->child_cnt; ++i) {
    if (ubifs_znode *child = znode->zbranch()[i].znode) {
      child->parent = znode;
      child->iip = i;
    }
  }
}

// --- Insertion ---

void correct_parent_keys(ubifs_znode *znode) {
  for (; znode->parent && !znode->iip; znode = znode->parent) {
    const ubifs_key &key = znode->zbranch()[0].key;
    ubifs_zbranch &above = znode->parent->zbranch()[0];
    if (!(key < above.key)) return;
    above.key = key;
    znode->parent->alt = true;
  }
}

// The znode must not be full.
void insert_zbranch(ubifs_znode *znode, const ubifs_zbranch &zbr, int n) {
  ubifs_zbranch *branches = znode->zbranch();
  std::copy_backward(branches + n, branches + znode->child_cnt, branches + znode->child_cnt + 1);
  branches[n] = zbr;
  znode->child_cnt++;
  adopt_children(znode, n);
  if (n) return;
  znode->alt = true;
  correct_parent_keys(znode);
}

struct Split {
  int keep;       // branches that stay
  bool into_old;  // whether the new one goes into the old node
};

// Chooses how to split a full node. The blocks of a file are mostly added in order: when they are appended, the old
// node stays full. Where possible, the blocks of different files are separated.
Split choose_split(const ubifs_info *c, ubifs_znode *znode, const ubifs_key &key, int n, bool *appending) {
  const int half = (c->fanout + 1) / 2;
  auto is_data_of_same_file = [&](int slot) {
    const ubifs_key &other = znode->zbranch()[slot].key;
    return other.inum == key.inum && other.type() == UBIFS_DATA_KEY;
  };
  bool is_data = !znode->level && key.type() == UBIFS_DATA_KEY;
  if (n == c->fanout) {
    if (is_data && is_data_of_same_file(n - 1)) *appending = true;
  } else if (is_data || *appending) {
    *appending = false;
    if (n >= half && is_data_of_same_file(0) && !is_data_of_same_file(n)) return {n, true};
  }
  if (*appending) return {c->fanout, false};
  return n < half ? Split{half - 1, true} : Split{half, false};
}

ubifs_znode *new_znode(ubifs_info *c, int level) {
  size_t size = sizeof(ubifs_znode) + size_t(c->fanout) * sizeof(ubifs_zbranch);
  auto *znode = static_cast<ubifs_znode *>(calloc(1, size));
  if (!znode) return nullptr;
  znode->level = level;
  znode->dirty = true;
  c->dirty_zn_cnt++;
  return znode;
}

// Adds a level above the root, so that the root can be split.
int grow_tree(ubifs_info *c) {
  ubifs_znode *old_root = c->zroot.znode, *root = new_znode(c, old_root->level + 1);
  if (!root) return -ENOMEM;
  root->child_cnt = 1;
  root->zbranch()[0] = c->zroot;
  root->zbranch()[0].key = old_root->zbranch()[0].key;
  adopt_children(root, 0);
  c->zroot = {.key = {}, .znode = root, .lnum = 0, .offs = 0, .len = 0};
  return 0;
}

int tnc_insert(ubifs_info *c, ubifs_znode *znode, ubifs_zbranch zbr, int n) {
  for (bool appending = false; znode->child_cnt == c->fanout;) {
    if (!znode->parent && grow_tree(c)) return -ENOMEM;
    if (ubifs_zbranch &place = branch_to(c, znode); znode->alt && !insert_old_idx(c, place)) {
      place.lnum = place.offs = place.len = 0;
    }
    ubifs_znode *neighbour = new_znode(c, znode->level);
    if (!neighbour) return -ENOMEM;
    Split split = choose_split(c, znode, zbr.key, n, &appending);
    ubifs_zbranch *branches = znode->zbranch();
    std::copy(branches + split.keep, branches + znode->child_cnt, neighbour->zbranch());
    neighbour->child_cnt = znode->child_cnt - split.keep;
    znode->child_cnt = split.keep;
    adopt_children(neighbour, 0);
    if (split.into_old) insert_zbranch(znode, zbr, n);
    else insert_zbranch(neighbour, zbr, n - split.keep);

    zbr = {.key = neighbour->zbranch()[0].key, .znode = neighbour, .lnum = 0, .offs = 0, .len = 0};
    n = znode->iip + 1;
    znode = znode->parent;
  }
  insert_zbranch(znode, zbr, n);
  return 0;
}

// --- Deletion ---

void close_gap(ubifs_znode *znode, int n) {
  ubifs_zbranch *branches = znode->zbranch();
  std::copy(branches + n + 1, branches + znode->child_cnt, branches + n);
  znode->child_cnt--;
  adopt_children(znode, n);
}

int collapse_root(ubifs_info *c) {
  while (c->zroot.znode->level && c->zroot.znode->child_cnt == 1) {
    ubifs_znode *root = c->zroot.znode, *child = ubifs_get_znode(c, root, 0);
    if (is_error(child)) return pointer_error(child);
    if (int err = make_dirty(c, child)) return err;
    if (int err = insert_old_idx(c, c->zroot)) return err;
    c->zroot = root->zbranch()[0];
    child->parent = nullptr;
    c->dirty_zn_cnt--;
    free(root);
  }
  return 0;
}

// The path to the znode must be marked as dirty already.
int tnc_delete(ubifs_info *c, ubifs_znode *znode, int n) {
  ubifs_zbranch &zbr = znode->zbranch()[n];
  drop_leaf(&zbr);
  if (int err = add_dirt(c, zbr)) return err;
  close_gap(znode, n);
  while (!znode->child_cnt && znode->parent) {
    ubifs_znode *parent = znode->parent;
    n = znode->iip;
    int err = insert_old_idx(c, parent->zbranch()[n]);
    c->dirty_zn_cnt--;
    free(znode);
    close_gap(parent, n);
    if (err) return err;
    znode = parent;
  }
  if (!znode->child_cnt) znode->level = 0;  // an empty index
  return collapse_root(c);
}

// Finds the key, or else the first one after it. Returns -ENOENT if there is none.
int lookup_at_or_behind(ubifs_info *c, const ubifs_key &key, ubifs_tnc_position *at) {
  int found = ubifs_lookup_level0(c, key, at);
  if (found) return found < 0 ? found : 0;
  return ubifs_tnc_next(c, at);
}

int lookup_name(ubifs_info *c, const ubifs_key &key, std::string_view name, bool adding, ubifs_tnc_position *at) {
  int found = ubifs_lookup_level0(c, key, at);
  return found > 0 ? ubifs_resolve_collision(c, at, name, adding) : found;
}

int delete_at(ubifs_info *c, const ubifs_tnc_position &at) {
  int err = make_dirty(c, at.znode);
  return err ? err : tnc_delete(c, at.znode, at.n);
}

int remove_all_keys(ubifs_info *c, u32 inum) {
  return ubifs_tnc_remove_range(c, {inum, 0, 0}, {inum, 7, UBIFS_S_KEY_BLOCK_MASK});
}

int put_branch(ubifs_info *c, const ubifs_tnc_position &at, bool found, const ubifs_zbranch &zbr) {
  if (int err = make_dirty(c, at.znode)) return err;
  if (!found) return tnc_insert(c, at.znode, zbr, at.n + 1);
  drop_leaf(&at.branch());
  int err = add_dirt(c, at.branch());
  at.branch() = zbr;
  return err;
}

}  // namespace

int ubifs_tnc_add(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len) {
  ubifs_tnc_position at;
  int found = ubifs_lookup_level0(c, key, &at);
  if (found < 0) return found;
  return put_branch(c, at, found, {.key = key, .leaf = nullptr, .lnum = lnum, .offs = offs, .len = len});
}

int ubifs_tnc_add_nm(ubifs_info *c, const ubifs_key &key, int lnum, int offs, int len, std::string_view name) {
  ubifs_tnc_position at;
  int found = lookup_name(c, key, name, true, &at);
  if (found < 0) return found;
  int err = put_branch(c, at, found, {.key = key, .leaf = nullptr, .lnum = lnum, .offs = offs, .len = len});
  if (err || found || !c->replaying) return err;
  // The new entry may replace one that is gone from the flash. This removes the branch of that one only: no other entry
  // matches an empty name.
  return ubifs_tnc_remove_nm(c, key, "");
}

int ubifs_tnc_remove(ubifs_info *c, const ubifs_key &key) {
  ubifs_tnc_position at;
  int found = ubifs_lookup_level0(c, key, &at);
  return found > 0 ? delete_at(c, at) : found;
}

int ubifs_tnc_remove_nm(ubifs_info *c, const ubifs_key &key, std::string_view name) {
  ubifs_tnc_position at;
  int found = lookup_name(c, key, name, false, &at);
  return found > 0 ? delete_at(c, at) : found;
}

int ubifs_tnc_remove_range(ubifs_info *c, const ubifs_key &from, const ubifs_key &to) {
  for (;;) {
    ubifs_tnc_position at;
    int err = lookup_at_or_behind(c, from, &at);
    if (err) return err == -ENOENT ? 0 : err;
    if (at.branch().key > to) return 0;
    if ((err = delete_at(c, at))) return err;
  }
}

int ubifs_tnc_remove_ino(ubifs_info *c, u32 inum) {
  // Extended attributes are inodes of their own. Each round removes the entry of the first attribute and then its
  // inode, so that the next one becomes the first.
  const ubifs_key first{inum, UBIFS_XENT_KEY};
  for (;;) {
    ubifs_tnc_position at;
    int err = lookup_at_or_behind(c, first, &at);
    if (err == -ENOENT) break;
    if (err) return err;
    if (at.branch().key.inum != inum || at.branch().key.type() != UBIFS_XENT_KEY) break;
    ubifs_dent_result xent = ubifs_tnc_read_entry(c, &at.branch());
    if (!xent && xent.error() != -ENOENT) return xent.error();
    u32 attribute = xent ? u32((*xent)->inum) : 0;
    if ((err = delete_at(c, at))) return err;
    if (attribute && (err = remove_all_keys(c, attribute))) return err;
  }
  return remove_all_keys(c, inum);
}

void ubifs_free_old_idx(ubifs_info *c) {
  for (rb_node *node = rb_first_postorder(&c->old_idx); node;) {
    rb_node *next = rb_next_postorder(node);
    free(container_of<&ubifs_old_idx::rb>(node));
    node = next;
  }
  c->old_idx = {};
}

}  // namespace tarn
