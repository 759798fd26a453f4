/*
 * Finds the parent of a node, and the node that a phandle names, in a flat device tree.
 * map_flat_tree walks the tree once and lists its nodes with their parents, and flat_parent then
 * searches that list by halving. One shared map serves one blob at a time. For other blobs and
 * unlisted nodes libfdt does the search, so a missing map costs only time.
 */
#include "common/device_tree/flat_tree_map.h"

#include <algorithm>

#include <libfdt.h>

#include "common/memory/heap.h"

namespace tarn {
namespace {

constexpr int kDeepest = 32;
constexpr size_t kSmallestNode = 32;  // with its properties, on average; a tree of smaller ones goes without a map

struct Node {
  int offset, parent;
};

struct Map {
  const void *blob;
  Node *nodes;
  size_t count;
  u32 last_phandle;  // most references of a tree lead to a few nodes
  int last_target;
};

// Written before relocation, so it may not be zero-initialised data.
[[gnu::section(".data.flat_tree_map")]] constinit Map map{};

// The walk goes forwards, so the offsets ascend, as the search in flat_parent requires. A result
// of 0 leaves all lookups of parents to libfdt.
size_t read_nodes(const void *blob, Node *nodes, size_t room) {
  int ancestors[kDeepest], depth = 0;
  size_t count = 0;
  for (int offset = 0; offset >= 0 && depth >= 0; offset = fdt_next_node(blob, offset, &depth)) {
    if (depth >= kDeepest || count == room) return 0;
    ancestors[depth] = offset;
    // The latest node one level up is the parent. The root has none and gets the error that libfdt
    // returns for it.
    nodes[count++] = {offset, depth ? ancestors[depth - 1] : -FDT_ERR_NOTFOUND};
  }
  return count;
}

}  // namespace

void map_flat_tree(const void *blob) {
  forget_flat_tree_map();
  size_t room = fdt_size_dt_struct(blob) / kSmallestNode;
  Node *nodes = static_cast<Node *>(malloc(room * sizeof(Node)));
  if (nodes) map = {blob, nodes, read_nodes(blob, nodes, room), 0, 0};
}

void forget_flat_tree_map() {
  free(map.nodes);
  map = {};
}

int flat_parent(const void *blob, int node) {
  if (map.blob == blob) {
    const Node *end = map.nodes + map.count;
    const Node *found = std::lower_bound(map.nodes, const_cast<Node *>(end), node,
                                         [](const Node &entry, int offset) { return entry.offset < offset; });
    if (found != end && found->offset == node) return found->parent;
  }
  return fdt_parent_offset(blob, node);
}

int flat_node_by_phandle(const void *blob, u32 phandle) {
  // Zero marks last_phandle as empty, so phandle 0 must not match it and yield node 0.
  bool mapped = map.blob == blob && phandle;
  if (mapped && map.last_phandle == phandle) return map.last_target;
  int target = fdt_node_offset_by_phandle(blob, phandle);
  if (mapped && target >= 0) {
    map.last_phandle = phandle;
    map.last_target = target;
  }
  return target;
}

}  // namespace tarn
