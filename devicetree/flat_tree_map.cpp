// See flat_tree_map.h.
#include "devicetree/flat_tree_map.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include <libfdt.h>

#include "common/heap/heap.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

constexpr int kDeepest = 32;
// Lower limits for the average size of a node, including its name and properties, and of a property. Trees with smaller
// ones get no index.
constexpr size_t kSmallestNode = 24, kSmallestProperty = 12;

struct Property {
  const char *name;
  const void *value;
  int length;
};

struct Node {
  int offset;
  int parent, next_sibling;  // offsets, or the code for "not found"
  u32 phandle;
  u32 first_property, property_count;
  const char *name;
};

struct Map {
  const void *blob;
  Node *nodes;
  Property *properties;
  size_t count;
  size_t last;  // the node found last, which is usually looked up next, too
};

// Not zero-initialised data: it is written before relocation, when a device tree may be in that memory.
[[gnu::section(".data.flat_tree_map")]] constinit Map map{};

// Reads the tree once from start to end. Trees with any kind of error get no index, so that lookups go to libfdt, which
// returns the right error.
class Scanner {
 public:
  Scanner(const void *blob, std::span<Node> nodes, std::span<Property> properties)
      : blob_{blob}, nodes_{nodes}, properties_{properties} {}

  // Returns the number of nodes, 0 if something is wrong.
  size_t read() {
    for (int next = 0;;) {
      const int offset = next;
      switch (fdt_next_tag(blob_, offset, &next)) {
        case FDT_BEGIN_NODE:
          if (!begin_node(offset)) return 0;
          break;
        case FDT_END_NODE:
          if (--depth_ < 0) return 0;
          break;
        case FDT_PROP:
          if (!read_property(offset)) return 0;
          break;
        case FDT_NOP: break;
        default: return depth_ || next < 0 ? 0 : node_count_;
      }
    }
  }

 private:
  bool begin_node(int offset) {
    bool second_root = !depth_ && node_count_;
    if (depth_ == kDeepest || node_count_ == nodes_.size() || second_root) return false;
    if (Node *sibling = last_child_[depth_]) sibling->next_sibling = offset;
    Node &node = nodes_[node_count_++];
    int parent = depth_ ? ancestors_[depth_ - 1]->offset : -FDT_ERR_NOTFOUND;
    auto *name = static_cast<const char *>(fdt_offset_ptr(blob_, offset + FDT_TAGSIZE, 1));
    node = {offset, parent, -FDT_ERR_NOTFOUND, 0, property_count_, 0, name};
    ancestors_[depth_] = last_child_[depth_] = &node;
    last_child_[++depth_] = nullptr;
    return true;
  }

  bool read_property(int offset) {
    if (!depth_ || property_count_ == properties_.size()) return false;
    Node &node = *ancestors_[depth_ - 1];
    bool behind_subnode = node.first_property + node.property_count != property_count_;
    if (behind_subnode) return false;
    Property &property = properties_[property_count_++];
    property.value = fdt_getprop_by_offset(blob_, offset, &property.name, &property.length);
    if (!property.value) return false;
    node.property_count++;
    if (property.length == 4 && !strcmp(property.name, "phandle"))
      node.phandle = *static_cast<const be32 *>(property.value);
    return true;
  }

  const void *blob_;
  std::span<Node> nodes_;
  std::span<Property> properties_;
  size_t node_count_ = 0;
  u32 property_count_ = 0;
  int depth_ = 0;
  Node *ancestors_[kDeepest], *last_child_[kDeepest + 1]{};
};

const Node *find(const void *blob, int offset) {
  if (map.blob != blob || !map.count) return nullptr;
  if (map.nodes[map.last].offset != offset) {
    const Node *end = map.nodes + map.count;
    const Node *found = std::lower_bound(map.nodes, const_cast<Node *>(end), offset,
                                         [](const Node &entry, int wanted) { return entry.offset < wanted; });
    if (found == end || found->offset != offset) return nullptr;
    map.last = found - map.nodes;
  }
  return &map.nodes[map.last];
}

// A path may leave out the unit address.
bool has_name(const Node &node, std::string_view wanted) {
  if (strncmp(node.name, wanted.data(), wanted.size())) return false;
  char next = node.name[wanted.size()];
  return !next || (next == '@' && wanted.find('@') == wanted.npos);
}

// Faster than libfdt, which walks to the node twice.
int find_parent(const void *blob, int offset) {
  int ancestors[kDeepest], depth = 0;
  for (int node = 0; node >= 0 && node <= offset && depth < kDeepest; node = fdt_next_node(blob, node, &depth)) {
    if (node == offset) return depth ? ancestors[depth - 1] : -FDT_ERR_NOTFOUND;
    ancestors[depth] = node;
  }
  return fdt_parent_offset(blob, offset);
}

}  // namespace

void map_flat_tree(const void *blob) {
  forget_flat_tree_map();
  size_t size = fdt_size_dt_struct(blob), node_room = size / kSmallestNode, property_room = size / kSmallestProperty;
  auto *nodes = static_cast<Node *>(malloc(node_room * sizeof(Node)));
  auto *properties = static_cast<Property *>(malloc(property_room * sizeof(Property)));
  map = {blob, nodes, properties, 0, 0};
  if (nodes && properties) map.count = Scanner{blob, {nodes, node_room}, {properties, property_room}}.read();
}

void forget_flat_tree_map() {
  free(map.nodes);
  free(map.properties);
  map = {};
}

int flat_path(const void *blob, const char *path) {
  int offset = 0;
  if (*path != '/' || !find(blob, offset)) return fdt_path_offset(blob, path);
  while (*(path += strspn(path, "/"))) {
    std::string_view wanted{path, strcspn(path, "/")};
    offset = flat_first_subnode(blob, offset);
    while (offset >= 0 && !has_name(*find(blob, offset), wanted)) offset = flat_next_subnode(blob, offset);
    if (offset < 0) return offset;
    path += wanted.size();
  }
  return offset;
}

int flat_parent(const void *blob, int offset) {
  const Node *node = find(blob, offset);
  return node ? node->parent : find_parent(blob, offset);
}

int flat_node_by_phandle(const void *blob, u32 phandle) {
  if (map.blob == blob && phandle)
    for (const Node &node : std::span(map.nodes, map.count))
      if (node.phandle == phandle) return node.offset;
  return fdt_node_offset_by_phandle(blob, phandle);
}

const void *flat_property(const void *blob, int offset, const char *name, int *length) {
  const Node *node = find(blob, offset);
  if (!node) return fdt_getprop(blob, offset, name, length);
  for (const Property &property : std::span(map.properties + node->first_property, node->property_count)) {
    if (*property.name != *name || strcmp(property.name, name)) continue;
    if (length) *length = property.length;
    return property.value;
  }
  if (length) *length = -FDT_ERR_NOTFOUND;
  return nullptr;
}

const void *flat_property_at(const void *blob, int offset, int index, const char **name, int *length) {
  if (const Node *node = find(blob, offset)) {
    if (u32(index) >= node->property_count) return nullptr;
    const Property &property = map.properties[node->first_property + index];
    *name = property.name;
    *length = property.length;
    return property.value;
  }
  int property = fdt_first_property_offset(blob, offset);
  while (property >= 0 && index--) property = fdt_next_property_offset(blob, property);
  return property < 0 ? nullptr : fdt_getprop_by_offset(blob, property, name, length);
}

u32 flat_phandle(const void *blob, int offset) {
  const Node *node = find(blob, offset);
  return node && node->phandle ? node->phandle : fdt_get_phandle(blob, offset);
}

int flat_first_subnode(const void *blob, int offset) {
  const Node *node = find(blob, offset);
  if (!node) return fdt_first_subnode(blob, offset);
  const Node *next = node + 1;
  return next < map.nodes + map.count && next->parent == offset ? next->offset : -FDT_ERR_NOTFOUND;
}

int flat_next_subnode(const void *blob, int offset) {
  const Node *node = find(blob, offset);
  return node ? node->next_sibling : fdt_next_subnode(blob, offset);
}

}  // namespace tarn
