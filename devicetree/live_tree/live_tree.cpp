// Looking up, reading and changing nodes of the live tree.
#include "devicetree/live_tree/live_tree.h"

#include <algorithm>
#include <string_view>
#include <strings.h>

#include "arch/global_data.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/phandle_list.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

std::string_view last_component(const device_node &node) {
  std::string_view path = node.full_name;
  return path.substr(path.rfind('/') + 1);
}

device_node *find_child(const device_node *parent, std::string_view name) {
  for (device_node *child = parent->child; child; child = child->sibling) {
    if (last_component(*child) == name) return child;
  }
  return nullptr;
}

device_node *find_alias(std::string_view alias) {
  device_node *aliases = find_child(gd->of_root, "aliases");
  for (const property *prop = of_get_first_property(aliases); prop; prop = prop->next) {
    if (alias != prop->name) continue;
    // Must be an absolute path: an alias that refers to an alias could refer to itself.
    auto *path = static_cast<const char *>(prop->value);
    if (prop->length <= 0 || path[0] != '/' || !memchr(path, 0, prop->length)) return nullptr;
    return of_find_node_opts_by_path(nullptr, path, nullptr);
  }
  return nullptr;
}

int read_cell(const device_node *np, const char *name, int default_value) {
  u32 value;
  return of_read_u32(np, name, &value) ? default_value : int(value);
}

// Finds the cell counts that apply to a node: if its bus doesn't define them, they are taken from the bus's ancestors.
int inherited_cells(const device_node *np, const char *name, int default_value) {
  do {
    if (np->parent) np = np->parent;
    u32 value;
    if (!of_read_u32(np, name, &value)) return int(value);
  } while (np->parent);
  return default_value;
}

bool equal_text(const char *a, const char *b) { return a && b && !strcasecmp(a, b); }

int walk_phandles(const device_node *np, const char *list_name, const char *cells_name, int cell_count, int index,
                  ofnode_phandle_args *out) {
  int length;
  const property *list = of_find_property(np, list_name, &length);
  if (!list) return -ENOENT;
  const device_node *root = np;
  while (root->parent) root = root->parent;

  auto find = [&](u32 phandle) -> std::optional<device_node *> {
    if (root->phandle == phandle) return const_cast<device_node *>(root);
    device_node *node = of_find_node_by_phandle(const_cast<device_node *>(root), phandle);
    return node ? std::optional{node} : std::nullopt;
  };
  auto cells_of = [&](const device_node *node) -> std::optional<u32> {
    u32 count;
    return of_read_u32(node, cells_name, &count) ? std::nullopt : std::optional{count};
  };
  auto take = [&](device_node *node, std::span<const be32> arguments) {
    if (!out) return;
    if (arguments.size() > OF_MAX_PHANDLE_ARGS) {
      printf("WARNING at %s:%d/%s()!\n", __FILE__, __LINE__, "of_parse_phandle_with_args");
      arguments = arguments.first(OF_MAX_PHANDLE_ARGS);
    }
    out->node.np = node;
    out->args_count = int(arguments.size());
    for (size_t i = 0; i < arguments.size(); i++) out->args[i] = arguments[i];
  };
  std::span cells{static_cast<const be32 *>(list->value), size_t(length) / 4};
  return walk_phandle_list(cells, cells_name, cell_count, index, find, cells_of, take);
}

}  // namespace

device_node *of_find_all_nodes(device_node *prev) {
  if (!prev) return gd->of_root;
  if (prev->child) return prev->child;
  while (prev->parent && !prev->sibling) prev = prev->parent;
  return prev->sibling;
}

device_node *of_find_node_opts_by_path(device_node *root, const char *path, const char **opts) {
  if (!root) root = gd->of_root;
  std::string_view rest = path;
  size_t separator = rest.find(':');
  if (opts) *opts = separator == rest.npos ? nullptr : path + separator + 1;
  if (!root || rest == "/") return root;

  rest = rest.substr(0, separator);
  device_node *node = root;
  if (!rest.starts_with('/')) {
    if (root != gd->of_root) return nullptr;
    size_t end = std::min(rest.find('/'), rest.size());
    node = find_alias(rest.substr(0, end));
    rest.remove_prefix(end);
  } else if (rest.size() == 1) {
    return nullptr;
  }
  while (node && rest.starts_with('/')) {
    rest.remove_prefix(1);
    size_t end = std::min(rest.find('/'), rest.size());
    node = end ? find_child(node, rest.substr(0, end)) : nullptr;
    rest.remove_prefix(end);
  }
  return node;
}

device_node *of_find_compatible_node(device_node *from, const char *type, const char *compat) {
  for (device_node *np = of_find_all_nodes(from); np; np = of_find_all_nodes(np)) {
    if (of_device_is_compatible(np, compat, type, nullptr)) return np;
  }
  return nullptr;
}

device_node *of_find_node_by_phandle(device_node *root, u32 phandle) {
  if (!phandle) return nullptr;
  device_node *np = of_find_all_nodes(root);
  while (np && np->phandle != phandle) np = of_find_all_nodes(np);
  return np;
}

device_node *of_get_parent(const device_node *np) { return np ? np->parent : nullptr; }

device_node *of_get_stdout() { return of_stdout; }

int of_device_is_compatible(const device_node *np, const char *compat, const char *type, const char *name) {
  int score = 0;
  if (compat && *compat) {
    int length;
    const void *value = of_get_property(np, "compatible", &length);
    if (!value) return 0;
    Reader list{bytes_at(value, size_t(length))};
    for (int position = 0; !score; position++) {
      auto entry = list.take_string();
      if (!entry) return 0;
      if (!strcasecmp(entry->data(), compat)) score = 0x3fffffff - 4 * position;
    }
  }
  if (type && *type) {
    if (!equal_text(np->type, type)) return 0;
    score += 2;
  }
  if (name && *name) {
    if (!equal_text(np->name, name)) return 0;
    score += 1;
  }
  return score;
}

bool of_device_is_available(const device_node *np) {
  if (!np) return false;
  int length;
  const property *status = of_find_property(np, "status", &length);
  return !status || (length >= 5 && !memcmp(status->value, "okay", 5));
}

property *of_find_property(const device_node *np, const char *name, int *lenp) {
  property *prop = np ? np->properties : nullptr;
  while (prop && strcmp(prop->name, name)) prop = prop->next;
  if (lenp) *lenp = prop ? prop->length : -1;
  return prop;
}

const void *of_get_property(const device_node *np, const char *name, int *lenp) {
  const property *prop = of_find_property(np, name, lenp);
  return prop ? prop->value : nullptr;
}

const property *of_get_first_property(const device_node *np) { return np ? np->properties : nullptr; }

const property *of_get_next_property(const device_node *np, const property *prop) {
  return np && prop ? prop->next : nullptr;
}

const void *of_get_property_by_prop(const device_node *np, const property *prop, const char **namep, int *lenp) {
  if (!np || !prop) return nullptr;
  if (namep) *namep = prop->name;
  if (lenp) *lenp = prop->length;
  return prop->value;
}

const void *of_find_property_value_of_size(const device_node *np, const char *name, u32 len) {
  const property *prop = of_find_property(np, name, nullptr);
  if (!prop) return error_pointer(-EINVAL);
  return u32(prop->length) < len ? error_pointer(-EOVERFLOW) : prop->value;
}

int of_read_u32_index(const device_node *np, const char *name, int index, u32 *outp) {
  const property *prop = of_find_property(np, name, nullptr);
  if (!prop) return -EINVAL;
  if (index < 0 || index >= prop->length / 4) return -EOVERFLOW;
  *outp = static_cast<const be32 *>(prop->value)[index];
  return 0;
}

int of_read_u32(const device_node *np, const char *name, u32 *outp) { return of_read_u32_index(np, name, 0, outp); }

int of_read_u32_array(const device_node *np, const char *name, u32 *out, size_t count) {
  const property *prop = of_find_property(np, name, nullptr);
  if (!prop) return -EINVAL;
  if (count > size_t(prop->length) / 4) return -EOVERFLOW;
  std::copy_n(static_cast<const be32 *>(prop->value), count, out);
  return 0;
}

int of_property_match_string(const device_node *np, const char *name, const char *string) {
  const property *prop = of_find_property(np, name, nullptr);
  if (!prop) return -ENOENT;
  Reader list{bytes_at(prop->value, size_t(prop->length))};
  for (int index = 0; list.left(); index++) {
    auto entry = list.take_string();
    if (!entry) return -EILSEQ;
    if (*entry == string) return index;
  }
  return -ENODATA;
}

int of_property_read_string_helper(const device_node *np, const char *name, const char **out, size_t count, int skip) {
  const property *prop = of_find_property(np, name, nullptr);
  if (!prop) return -EINVAL;
  Reader list{bytes_at(prop->value, size_t(prop->length))};
  int found = 0;
  for (int index = 0; list.left() && (!out || size_t(found) < count); index++) {
    auto entry = list.take_string();
    if (!entry) return -EILSEQ;
    if (index < skip) continue;
    if (out) out[found] = entry->data();
    found++;
  }
  return found ? found : -ENODATA;
}

int of_n_addr_cells(const device_node *np) { return inherited_cells(np, "#address-cells", 2); }
int of_n_size_cells(const device_node *np) { return inherited_cells(np, "#size-cells", 1); }
int of_simple_addr_cells(const device_node *np) { return read_cell(np, "#address-cells", 2); }
int of_simple_size_cells(const device_node *np) { return read_cell(np, "#size-cells", 1); }

int of_parse_phandle_with_args(const device_node *np, const char *list_name, const char *cells_name, int cell_count,
                               int index, ofnode_phandle_args *out) {
  return index < 0 ? -EINVAL : walk_phandles(np, list_name, cells_name, cell_count, index, out);
}

int of_count_phandle_with_args(const device_node *np, const char *list_name, const char *cells_name, int cell_count) {
  return walk_phandles(np, list_name, cells_name, cell_count, -1, nullptr);
}

int of_write_prop(device_node *np, const char *name, int len, const void *value) {
  if (!np) return -EINVAL;
  property **link = &np->properties;
  while (*link && strcmp((*link)->name, name)) link = &(*link)->next;
  if (!*link) {
    auto prop = HeapPtr<property>::zeroed();
    HeapPtr<char> name_copy{strdup(name)};
    if (!prop || !name_copy) return -ENOMEM;
    prop->name = name_copy.release();
    *link = prop.release();
  }
  (*link)->value = value;
  (*link)->length = len;
  return 0;
}

int of_add_subnode(device_node *parent, const char *name, int len, device_node **childp) {
  std::string_view wanted{name, len < 0 ? strlen(name) : size_t(len)};
  if (device_node *child = find_child(parent, wanted)) {
    if (childp) *childp = child;
    return -EEXIST;
  }
  std::string_view parent_path = parent->parent ? parent->full_name : "";
  auto node = HeapPtr<device_node>::zeroed();
  auto name_copy = HeapPtr<char>::zeroed(wanted.size() + 1);
  auto path = HeapPtr<char>::zeroed(parent_path.size() + 1 + wanted.size() + 1);
  if (!node || !name_copy || !path) return -ENOMEM;
  memcpy(name_copy.get(), wanted.data(), wanted.size());
  memcpy(path.get(), parent_path.data(), parent_path.size());
  path[parent_path.size()] = '/';
  memcpy(path.get() + parent_path.size() + 1, wanted.data(), wanted.size());

  node->name = name_copy.release();
  node->full_name = path.release();
  node->parent = parent;
  device_node **link = &parent->child;
  while (*link) link = &(*link)->sibling;
  *link = node.release();
  if (childp) *childp = *link;
  return 0;
}

}  // namespace tarn
