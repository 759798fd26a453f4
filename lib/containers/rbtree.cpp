// A red-black tree whose links are members of the caller's records.
#include "lib/containers/rbtree.h"

namespace tarn {
namespace {

// Keeps two rules: a red node has no red child, and every path from the root to a missing child
// passes equally many black nodes. The caller links a new node at its place before
// rb_insert_color() repairs the colours; rb_erase() unlinks and repairs in one call. The colour is
// the lowest bit of the parent link, so nodes need even addresses.
constexpr ulong kBlack = 1;

// A missing child counts as black.
bool is_red(const rb_node *node) { return node && !(node->parent_colour & kBlack); }
void set_parent(rb_node *node, rb_node *parent) {
  node->parent_colour = reinterpret_cast<ulong>(parent) | (node->parent_colour & kBlack);
}
void set_red(rb_node *node) { node->parent_colour &= ~kBlack; }
void set_black(rb_node *node) { node->parent_colour |= kBlack; }
void copy_colour(rb_node *to, const rb_node *from) {
  to->parent_colour = (to->parent_colour & ~kBlack) | (from->parent_colour & kBlack);
}

// Replaces `node` by `replacement` as the child of its parent.
void replace(rb_node *node, rb_node *replacement, rb_root *root) {
  rb_node *parent = rb_parent(node);
  if (!parent) root->node = replacement;
  else if (parent->rb_left == node) parent->rb_left = replacement;
  else parent->rb_right = replacement;
  if (replacement) set_parent(replacement, parent);
}

using Side = rb_node *rb_node::*;
Side opposite(Side side) { return side == &rb_node::rb_left ? &rb_node::rb_right : &rb_node::rb_left; }
// Only the left link is compared, so a null `node` gets the right answer only while the other
// child exists.
Side side_of(const rb_node *node, const rb_node *parent) {
  return parent->rb_left == node ? &rb_node::rb_left : &rb_node::rb_right;
}

// Moves the node down to `side`; its other child takes its place.
void rotate(rb_node *node, Side side, rb_root *root) {
  Side other = opposite(side);
  rb_node *child = node->*other;
  // This reads the node's old parent, so it must come before set_parent() overwrites that link.
  // `child` must not be null.
  replace(node, child, root);
  node->*other = child->*side;
  if (node->*other) set_parent(node->*other, node);
  child->*side = node;
  set_parent(node, child);
}

// Rebalances the tree after the subtree `node` of `parent` has lost a black node.
void restore_black_height(rb_node *node, rb_node *parent, rb_root *root) {
  while (parent && !is_red(node)) {
    // If `node` is null, the empty side is the short one. The sibling can't be null.
    Side side = side_of(node, parent), other = opposite(side);
    rb_node *sibling = parent->*other;
    // A red sibling has black children. The rotation brings one of them next to the short side, so
    // that the cases below can rely on a black sibling.
    if (is_red(sibling)) {
      set_black(sibling);
      set_red(parent);
      rotate(parent, side, root);
      sibling = parent->*other;
    }
    if (!is_red(sibling->rb_left) && !is_red(sibling->rb_right)) {
      // Now both sides are one black node short, and the shortage moves up to the parent. If that
      // is red, the loop ends and blackening it makes up for the loss.
      set_red(sibling);
      node = parent;
      parent = rb_parent(node);
      continue;
    }
    // The final rotation needs a red child on the far side. Here only the near one is red, so it
    // is turned outwards first.
    if (!is_red(sibling->*other)) {
      set_black(sibling->*side);
      set_red(sibling);
      rotate(sibling, other, root);
      sibling = parent->*other;
    }
    copy_colour(sibling, parent);
    set_black(parent);
    set_black(sibling->*other);
    rotate(parent, side, root);
    return;
  }
  if (node) set_black(node);
}

rb_node *outermost(rb_node *node, Side side) {
  while (node && node->*side) node = node->*side;
  return node;
}

rb_node *first_leaf(rb_node *node) {
  while (node->rb_left || node->rb_right) node = node->rb_left ? node->rb_left : node->rb_right;
  return node;
}

}  // namespace

void rb_insert_color(rb_node *node, rb_root *root) {
  set_red(node);
  for (rb_node *parent; (parent = rb_parent(node)) && is_red(parent);) {
    // The root is black, so a red parent has a parent itself.
    rb_node *grandparent = rb_parent(parent);
    Side side = side_of(parent, grandparent), other = opposite(side);
    rb_node *uncle = grandparent->*other;
    if (is_red(uncle)) {
      set_black(parent);
      set_black(uncle);
      set_red(grandparent);
      node = grandparent;
      continue;
    }
    // An inner grandchild would still sit below a red node after the rotation of the grandparent,
    // so it is turned outwards first.
    if (parent->*other == node) {
      rotate(parent, side, root);
      parent = node;
    }
    set_black(parent);
    set_red(grandparent);
    rotate(grandparent, other, root);
    break;
  }
  set_black(root->node);
}

void rb_erase(rb_node *node, rb_root *root) {
  if (node->rb_left && node->rb_right) {
    // The successor has no left child. It replaces the node, and its right child replaces the successor.
    rb_node *successor = outermost(node->rb_right, &rb_node::rb_left);
    rb_node *child = successor->rb_right, *parent = rb_parent(successor);
    // Read before copy_colour() below: what the tree loses is the successor's colour at its old
    // place, not the node's.
    bool was_red = is_red(successor);
    if (parent == node) {
      // The successor moves up together with its right subtree, so a shortage would be directly
      // below the successor.
      parent = successor;
    } else {
      parent->rb_left = child;
      if (child) set_parent(child, parent);
      successor->rb_right = node->rb_right;
      set_parent(successor->rb_right, successor);
    }
    successor->rb_left = node->rb_left;
    set_parent(successor->rb_left, successor);
    replace(node, successor, root);
    copy_colour(successor, node);
    if (!was_red) restore_black_height(child, parent, root);
    return;
  }
  rb_node *child = node->rb_left ? node->rb_left : node->rb_right, *parent = rb_parent(node);
  replace(node, child, root);
  if (!is_red(node)) restore_black_height(child, parent, root);
}

rb_node *rb_first(const rb_root *root) { return outermost(root->node, &rb_node::rb_left); }
rb_node *rb_last(const rb_root *root) { return outermost(root->node, &rb_node::rb_right); }

rb_node *rb_next(const rb_node *node) {
  if (node->rb_right) return outermost(node->rb_right, &rb_node::rb_left);
  rb_node *parent = rb_parent(node);
  for (; parent && parent->rb_right == node; parent = rb_parent(node)) node = parent;
  return parent;
}

rb_node *rb_first_postorder(const rb_root *root) { return root->node ? first_leaf(root->node) : nullptr; }

rb_node *rb_next_postorder(const rb_node *node) {
  if (!node) return nullptr;
  rb_node *parent = rb_parent(node);
  // After a left child comes the first leaf of its sibling's subtree, otherwise the parent.
  // Children precede their parent, so a caller may free a node once it has fetched the next.
  return parent && parent->rb_left == node && parent->rb_right ? first_leaf(parent->rb_right) : parent;
}

}  // namespace tarn
