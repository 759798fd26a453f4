// Red-black trees sorted by a comparison function: rb_add<&Record::node>(root, record, less).
#pragma once

#include "lib/containers/list.h"
#include "lib/containers/rbtree.h"

namespace tarn {

// less(a, b) tells whether record a comes before record b. Equal records stay in the order in which they were added.
template <auto Node, class Record, class Less>
void rb_add(rb_root *root, Record *record, Less less) {
  rb_node *parent = nullptr, **link = &root->node;
  while (*link) {
    parent = *link;
    link = less(*record, *container_of<Node>(parent)) ? &parent->rb_left : &parent->rb_right;
  }
  rb_link_node(&(record->*Node), parent, link);
  rb_insert_color(&(record->*Node), root);
}

// compare(record) returns a negative value if the wanted record comes before this one, 0 if this is it, and a positive
// value otherwise. Returns null if there is no such record.
template <auto Node, class Compare>
auto *rb_find(const rb_root *root, Compare compare) {
  for (rb_node *node = root->node; node;) {
    auto *record = container_of<Node>(node);
    auto place = compare(*record);
    if (place == 0) return record;
    node = place < 0 ? node->rb_left : node->rb_right;
  }
  return decltype(container_of<Node>(root->node)){};
}

// for (Record &record : rb_range<&Record::node>(&root)) ...
// The loop body may remove the current record.
template <auto Node>
class rb_range {
 public:
  explicit rb_range(const rb_root *root) : first_{rb_first(root)} {}

  class iterator {
   public:
    explicit iterator(rb_node *node) : node_{node}, next_{node ? rb_next(node) : nullptr} {}
    auto &operator*() const { return *container_of<Node>(node_); }
    iterator &operator++() { return *this = iterator{next_}; }
    bool operator!=(const iterator &other) const { return node_ != other.node_; }

   private:
    rb_node *node_, *next_;
  };

  iterator begin() const { return iterator{first_}; }
  iterator end() const { return iterator{nullptr}; }

 private:
  rb_node *first_;
};

}  // namespace tarn
