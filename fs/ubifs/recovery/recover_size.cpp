// Recovers the sizes of files whose last data reached the flash, but not the inode with the new size.
#include <algorithm>

#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/node_io.h"
#include "journal.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct size_entry {
  rb_node rb;
  u32 inum;
  bool exists;         // an inode node is known
  s64 i_size, d_size;  // according to the inode, according to the data
};

size_entry *find(const ubifs_info *c, u32 inum) {
  for (rb_node *node = c->size_tree.node; node;) {
    auto *entry = container_of<&size_entry::rb>(node);
    if (entry->inum == inum) return entry;
    node = inum < entry->inum ? node->rb_left : node->rb_right;
  }
  return nullptr;
}

// Returns the entry of an inode, which is created if there is none; null if out of memory.
size_entry *get(ubifs_info *c, u32 inum) {
  rb_node **link = &c->size_tree.node, *parent = nullptr;
  while (*link) {
    parent = *link;
    auto *entry = container_of<&size_entry::rb>(parent);
    if (entry->inum == inum) return entry;
    link = inum < entry->inum ? &parent->rb_left : &parent->rb_right;
  }
  auto *entry = static_cast<size_entry *>(calloc(1, sizeof(size_entry)));
  if (!entry) return nullptr;
  entry->inum = inum;
  rb_link_node(&entry->rb, parent, link);
  rb_insert_color(&entry->rb, &c->size_tree);
  return entry;
}

void remove(ubifs_info *c, size_entry *entry) {
  if (!entry) return;
  rb_erase(&entry->rb, &c->size_tree);
  free(entry);
}

// Reads the size from the inode. If there is no inode, removes the data.
int look_up_inode(ubifs_info *c, size_entry *entry) {
  auto *ino = reinterpret_cast<ubifs_ino_node *>(c->sbuf.get());
  int err = ubifs_tnc_locate(c, {entry->inum, UBIFS_INO_KEY}, ino);
  if (err == -ENOENT) return ubifs_tnc_remove_ino(c, entry->inum);
  if (err) return err;
  entry->exists = true;
  entry->i_size = s64(ino->size);
  return 0;
}

}  // namespace

int ubifs_recover_size_accum(ubifs_info *c, const ubifs_key &key, bool deletion, s64 new_size) {
  if (key.type() == UBIFS_INO_KEY && deletion) {
    remove(c, find(c, key.inum));
    return 0;
  }
  if (key.type() == UBIFS_TRUN_KEY) {
    if (size_entry *entry = find(c, key.inum)) entry->d_size = new_size;
    return 0;
  }
  size_entry *entry = get(c, key.inum);
  if (!entry) return -ENOMEM;
  if (key.type() == UBIFS_INO_KEY) {
    entry->i_size = new_size;
    entry->exists = true;
  } else {
    entry->d_size = std::max(entry->d_size, new_size);
  }
  return 0;
}

int ubifs_recover_size(ubifs_info *c) {
  for (rb_node *node = rb_first(&c->size_tree); node;) {
    auto *entry = container_of<&size_entry::rb>(node);
    node = rb_next(node);
    if (!entry->exists) {
      if (int err = look_up_inode(c, entry)) return err;
    }
    if (!entry->exists || entry->i_size >= entry->d_size) remove(c, entry);
  }
  return 0;
}

s64 ubifs_recovered_size(const ubifs_info *c, u32 inum) {
  const size_entry *entry = find(c, inum);
  return entry ? entry->d_size : 0;
}

void ubifs_destroy_size_tree(ubifs_info *c) {
  for (rb_node *node = rb_first_postorder(&c->size_tree); node;) {
    rb_node *next = rb_next_postorder(node);
    free(container_of<&size_entry::rb>(node));
    node = next;
  }
  c->size_tree = {};
}

}  // namespace tarn
