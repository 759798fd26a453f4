// Reads the nodes that the index refers to, and finds the right one among entries whose names have the same hash.
#include <algorithm>

#include "fs/ubifs/node_io.h"
#include "fs/ubifs/recovery/journal.h"
#include "lib/error_codes.h"
#include "tnc.h"

namespace tarn {
namespace {

// Names with the same hash are sorted: by their bytes, then by their lengths.
enum NameOrder { NAME_LESS, NAME_MATCHES, NAME_GREATER, NOT_ON_MEDIA };

std::string_view name_of(const ubifs_dent_node *dent) { return {dent->name(), dent->nlen}; }

// Returns the NameOrder of the entry's name relative to `name`, or a negative error.
int matches_name(ubifs_info *c, ubifs_zbranch *zbr, std::string_view name) {
  ubifs_dent_result dent = ubifs_tnc_read_entry(c, zbr);
  if (!dent) return c->replaying && dent.error() == -ENOENT ? int(NOT_ON_MEDIA) : dent.error();
  int order = name_of(*dent).compare(name);
  return order < 0 ? NAME_LESS : order ? NAME_GREATER : NAME_MATCHES;
}

// Searches for a name among entries with the same hash. If the node of an entry is gone from the flash, its name is
// unknown, so that both directions have to be searched. If a name that is to be removed isn't found, it must be that of
// such an entry.
class CollisionSearch {
 public:
  CollisionSearch(ubifs_info *c, ubifs_tnc_position *at, std::string_view name, bool adding)
      : c_{c}, at_{at}, key_{at->branch().key}, name_{name}, adding_{adding} {}

  int run() {
    ubifs_tnc_position start = *at_;
    int first = look(start);
    if (first < 0) return first;
    if (first == NAME_MATCHES) return 1;
    unsure_ = first == NOT_ON_MEDIA || !adding_;
    if (first == NAME_GREATER || unsure_) {
      if (int result = search_left()) return result < 0 ? result : 1;
    }
    if (first == NAME_LESS || unsure_) {
      *at_ = start;
      if (int result = search_right()) return result < 0 ? result : 1;
    }
    if (adding_ || !gone_.znode) return 0;
    *at_ = gone_;
    return 1;
  }

 private:
  int look(const ubifs_tnc_position &at) {
    int order = matches_name(c_, &at.branch(), name_);
    if (order == NOT_ON_MEDIA) gone_ = at;
    return order;
  }

  // Returns 1 at the name, or 0 at the position after which it would be inserted.
  int search_left() {
    for (;;) {
      int err = ubifs_tnc_prev(c_, at_);
      if (err == -ENOENT) {
        at_->n = -1;
        return 0;
      }
      if (err) return err;
      if (at_->branch().key != key_) return prefer_next_node();
      int order = look(*at_);
      if (order < 0) return order;
      if (order == NAME_MATCHES) return 1;
      if (order == NOT_ON_MEDIA || !adding_) continue;
      if (order == NAME_LESS) return 0;
      unsure_ = false;
    }
  }

  // A key can be inserted after the last branch of a node or before the first one of the next node. This chooses the
  // latter, because that is where searches for the key lead.
  int prefer_next_node() {
    if (at_->n != at_->znode->child_cnt - 1) return 0;
    if (int err = ubifs_tnc_next(c_, at_)) return err == -ENOENT ? -EINVAL : err;
    at_->n = -1;
    return 0;
  }

  int search_right() {
    ubifs_tnc_position next = *at_;
    for (;;) {
      int err = ubifs_tnc_next(c_, &next);
      if (err) return err == -ENOENT ? 0 : err;
      if (next.branch().key != key_) return 0;
      int order = look(next);
      if (order < 0) return order;
      if (order == NAME_GREATER) return 0;
      *at_ = next;
      if (order == NAME_MATCHES) return 1;
    }
  }

  ubifs_info *c_;
  ubifs_tnc_position *at_;
  const ubifs_key key_;
  std::string_view name_;
  bool adding_, unsure_ = false;
  ubifs_tnc_position gone_{};  // the last branch whose entry is gone from the flash
};

}  // namespace

int ubifs_resolve_collision(ubifs_info *c, ubifs_tnc_position *at, std::string_view name, bool adding) {
  return CollisionSearch{c, at, name, adding || !c->replaying}.run();
}

int ubifs_tnc_check_node(const ubifs_info *c, const ubifs_zbranch &zbr, const void *node, bool damaged) {
  int err = ubifs_check_read_node(c, node, int(zbr.key.type()), zbr.len, zbr.lnum, zbr.offs, damaged);
  if (err || static_cast<const ubifs_keyed_node *>(node)->key.value() == zbr.key) return err;
  ubifs_err(c, "ubifs_tnc_read_node", "bad key in node at LEB %d:%d", zbr.lnum, zbr.offs);
  return -EINVAL;
}

int ubifs_tnc_read_node(const ubifs_info *c, const ubifs_zbranch &zbr, void *node) {
  int err = ubifs_leb_read(c, zbr.lnum, node, zbr.offs, zbr.len, false);
  return err && err != -EBADMSG ? err : ubifs_tnc_check_node(c, zbr, node, err != 0);
}

int ubifs_tnc_locate(ubifs_info *c, const ubifs_key &key, void *node) {
  ubifs_tnc_position at;
  int found = ubifs_lookup_level0(c, key, &at);
  if (found <= 0) return found ? found : -ENOENT;
  return ubifs_tnc_read_node(c, at.branch(), node);
}

ubifs_dent_result ubifs_tnc_read_entry(ubifs_info *c, ubifs_zbranch *zbr) {
  if (!zbr->leaf) {
    HeapPtr<u8> node{static_cast<u8 *>(malloc(size_t(zbr->len)))};
    if (!node) return std::unexpected(-ENOMEM);
    int err;
    if (c->replaying) {
      int valid = ubifs_try_read_node(c, node.get(), *zbr);
      err = valid > 0 ? 0 : valid ? valid : -ENOENT;
    } else {
      err = ubifs_tnc_read_node(c, *zbr, node.get());
    }
    if (!err) err = ubifs_validate_entry(c, reinterpret_cast<ubifs_dent_node *>(node.get()));
    if (err) return std::unexpected(err);
    zbr->leaf = node.release();
  }
  return reinterpret_cast<const ubifs_dent_node *>(zbr->leaf);
}

ubifs_dent_result ubifs_tnc_locate_nm(ubifs_info *c, const ubifs_key &key, std::string_view name) {
  ubifs_tnc_position at;
  int found = ubifs_lookup_level0(c, key, &at);
  if (found > 0) found = ubifs_resolve_collision(c, &at, name, true);
  if (found <= 0) return std::unexpected(found ? found : -ENOENT);
  return ubifs_tnc_read_entry(c, &at.branch());
}

ubifs_dent_result ubifs_tnc_next_ent(ubifs_info *c, const ubifs_key &key, std::string_view name) {
  ubifs_tnc_position at;
  int found = ubifs_lookup_level0(c, key, &at);
  if (found > 0 && name.data()) found = ubifs_resolve_collision(c, &at, name, true);
  if (found < 0) return std::unexpected(found);
  if (!found || name.data()) {
    if (int err = ubifs_tnc_next(c, &at)) return std::unexpected(err);
  }
  ubifs_zbranch &zbr = at.branch();
  if (zbr.key.inum != key.inum || zbr.key.type() != key.type()) return std::unexpected(-ENOENT);
  ubifs_dent_result dent = ubifs_tnc_read_entry(c, &zbr);
  // If the index isn't sorted, the search could come back here again and again.
  if (dent && name.data() && (zbr.key < key || (zbr.key == key && name_of(*dent) <= name))) {
    return std::unexpected(-EINVAL);
  }
  return dent;
}

}  // namespace tarn
