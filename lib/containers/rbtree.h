// Red-black trees with the node embedded in the record. Callers find the position with their own comparison, link the
// node there with rb_link_node, and call rb_insert_color to rebalance the tree.
#pragma once

#include "lib/types.h"

namespace tarn {

struct alignas(long) rb_node {
  ulong parent_colour;  // the parent's address; bit 0 set: black
  rb_node *rb_right, *rb_left;
};

struct rb_root {
  rb_node *node;
};

inline rb_node *rb_parent(const rb_node *node) { return reinterpret_cast<rb_node *>(node->parent_colour & ~3ul); }
inline bool RB_EMPTY_ROOT(const rb_root *root) { return !root->node; }

inline void rb_link_node(rb_node *node, rb_node *parent, rb_node **link) {
  node->parent_colour = reinterpret_cast<ulong>(parent);
  node->rb_left = node->rb_right = nullptr;
  *link = node;
}

void rb_insert_color(rb_node *node, rb_root *root);
void rb_erase(rb_node *node, rb_root *root);
rb_node *rb_first(const rb_root *root);
rb_node *rb_last(const rb_root *root);
rb_node *rb_next(const rb_node *node);
// Children come before their parent, for freeing a whole tree.
rb_node *rb_first_postorder(const rb_root *root);
rb_node *rb_next_postorder(const rb_node *node);

}  // namespace tarn
