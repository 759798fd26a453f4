// Typed reads straight from a flat device tree.
#include "devicetree/fdtdec.h"

#include <algorithm>
#include <string_view>

#include <libfdt.h>

#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/flat_tree_map.h"
#include "devicetree/phandle_list.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// An entry of "/aliases" that contains a path.
struct Alias {
  std::string_view name, path;
};

// Calls `visit` for the aliases whose name begins with `base`, until it returns true.
template <class Visit>
void visit_aliases(const void *blob, const char *base, Visit visit) {
  int aliases = flat_path(blob, "/aliases");
  const char *name;
  int length;
  for (int i = 0; auto *value = flat_property_at(blob, aliases, i, &name, &length); i++) {
    auto *path = static_cast<const char *>(value);
    if (length <= 0 || path[0] != '/' || path[length - 1] || strncmp(name, base, strlen(base))) continue;
    if (visit(Alias{name, path})) return;
  }
}

}  // namespace

int fdtdec_path_offset(const void *blob, const char *path) {
  if (*path == '/') return flat_path(blob, path);
  std::string_view alias{path, strcspn(path, "/")};
  int length;
  int aliases = flat_path(blob, "/aliases");
  auto *target =
      static_cast<const char *>(fdt_getprop_namelen(blob, aliases, alias.data(), int(alias.size()), &length));
  if (!target || length <= 0 || target[0] != '/' || target[length - 1]) return -FDT_ERR_BADPATH;

  int node = flat_path(blob, target);
  const char *rest = path + alias.size();
  while (node >= 0 && *rest) {
    rest += strspn(rest, "/");
    size_t size = strcspn(rest, "/");
    if (size) node = fdt_subnode_offset_namelen(blob, node, rest, int(size));
    rest += size;
  }
  return node;
}

int fdtdec_get_int(const void *blob, int node, const char *name, int default_value) {
  int length;
  auto *cell = static_cast<const be32 *>(flat_property(blob, node, name, &length));
  return cell && length >= 4 ? int(u32(*cell)) : default_value;
}

int fdtdec_get_bool(const void *blob, int node, const char *name) {
  return flat_property(blob, node, name, nullptr) != nullptr;
}

int fdtdec_get_is_enabled(const void *blob, int node) {
  int length;
  const void *status = flat_property(blob, node, "status", &length);
  return !status || (length >= 5 && !memcmp(status, "okay", 5));
}

const void *get_prop_check_min_len(const void *blob, int node, const char *name, int min_len, int *errp) {
  int length;
  const void *value = flat_property(blob, node, name, &length);
  *errp = !value ? -FDT_ERR_NOTFOUND : length < min_len ? -FDT_ERR_BADLAYOUT : 0;
  return value;
}

int fdtdec_get_int_array(const void *blob, int node, const char *name, u32 *array, int count) {
  int error;
  auto *cells = static_cast<const be32 *>(get_prop_check_min_len(blob, node, name, count * 4, &error));
  for (int i = 0; !error && i < count; i++) array[i] = cells[i];
  return error;
}

const u8 *fdtdec_locate_byte_array(const void *blob, int node, const char *name, int count) {
  int error;
  const void *value = get_prop_check_min_len(blob, node, name, count, &error);
  return error ? nullptr : static_cast<const u8 *>(value);
}

const char *fdtdec_get_chosen_prop(const void *blob, const char *name) {
  if (!blob) return nullptr;
  int length;
  const void *value = flat_property(blob, flat_path(blob, "/chosen"), name, &length);
  return value && length > 0 && memchr(value, 0, size_t(length)) ? static_cast<const char *>(value) : nullptr;
}

u64 fdtdec_get_number(const be32 *cells, uint count) {
  u64 number = 0;
  while (count--) number = number << 32 | *cells++;
  return number;
}

be32 *fdtdec_put_number(be32 *cells, int count, u64 value) {
  if (count == 2) *cells++ = u32(value >> 32);
  *cells++ = u32(value);
  return cells;
}

int fdtdec_get_alias_seq(const void *blob, const char *base, int node, int *seqp) {
  const char *node_name = fdt_get_name(blob, node, nullptr);
  if (!node_name) return -ENOENT;
  int result = -ENOENT;
  visit_aliases(blob, base, [&](const Alias &alias) {
    if (alias.path.substr(alias.path.rfind('/') + 1) != node_name) return false;
    long number = trailing_strtol(alias.name.data());
    if (number < 0) return false;
    *seqp = int(number);
    result = 0;
    return true;
  });
  return result;
}

int fdtdec_get_alias_highest_id(const void *blob, const char *base) {
  int highest = -1;
  visit_aliases(blob, base, [&](const Alias &alias) {
    highest = std::max(highest, int(trailing_strtol(alias.name.data())));
    return false;
  });
  return highest;
}

int fdtdec_parse_phandle_with_args(const void *blob, int node, const char *list_name, const char *cells_name,
                                   int cell_count, int index, fdtdec_phandle_args *out) {
  int length;
  auto *list = static_cast<const be32 *>(flat_property(blob, node, list_name, &length));
  if (!list) return -ENOENT;

  auto find = [&](u32 phandle) -> std::optional<int> {
    int target = flat_node_by_phandle(blob, phandle);
    return target < 0 ? std::nullopt : std::optional{target};
  };
  auto cells_of = [&](int target) -> std::optional<u32> {
    int size;
    auto *count = static_cast<const be32 *>(flat_property(blob, target, cells_name, &size));
    return count && size >= 4 ? std::optional<u32>{*count} : std::nullopt;
  };
  auto take = [&](int target, std::span<const be32> arguments) {
    if (!out) return;
    out->node = target;
    out->args_count = int(std::min<size_t>(arguments.size(), OF_MAX_PHANDLE_ARGS));
    for (int i = 0; i < out->args_count; i++) out->args[i] = arguments[size_t(i)];
  };
  return walk_phandle_list({list, size_t(length) / 4}, cells_name, cell_count, index, find, cells_of, take);
}

fdt_addr_t fdtdec_get_addr_size_fixed(const void *blob, int node, const char *name, int index, int na, int ns,
                                      fdt_size_t *sizep, bool translate) {
  int length;
  auto *cells = static_cast<const be32 *>(flat_property(blob, node, name, &length));
  u64 entry_cells = u64(na) + u64(ns);
  if (!cells || index < 0 || !entry_cells || u64(length) / 4 / entry_cells <= u64(index)) return FDT_ADDR_T_NONE;
  cells += entry_cells * u64(index);
  u64 address = translate ? fdt_translate_address(blob, node, cells) : fdtdec_get_number(cells, uint(na));
  if (sizep && address != FDT_ADDR_T_NONE) *sizep = fdtdec_get_number(cells + na, uint(ns));
  return address;
}

fdt_addr_t fdtdec_get_addr_size_auto_parent(const void *blob, int parent, int node, const char *name, int index,
                                            fdt_size_t *sizep, bool translate) {
  int na = fdt_address_cells(blob, parent), ns = fdt_size_cells(blob, parent);
  if (na < 1 || ns < 0) return FDT_ADDR_T_NONE;
  return fdtdec_get_addr_size_fixed(blob, node, name, index, na, ns, sizep, translate);
}

fdt_addr_t fdtdec_get_addr_size_auto_noparent(const void *blob, int node, const char *name, int index,
                                              fdt_size_t *sizep, bool translate) {
  int parent = flat_parent(blob, node);
  if (parent < 0) return FDT_ADDR_T_NONE;
  return fdtdec_get_addr_size_auto_parent(blob, parent, node, name, index, sizep, translate);
}

int fdt_get_resource(const void *blob, int node, const char *name, uint index, fdt_resource *res) {
  int parent = flat_parent(blob, node);
  if (parent < 0) return parent;
  int length;
  if (!flat_property(blob, node, name, &length)) return length;
  fdt_size_t size;
  fdt_addr_t start = fdtdec_get_addr_size_auto_parent(blob, parent, node, name, int(index), &size, true);
  if (start == FDT_ADDR_T_NONE) return -FDT_ERR_NOTFOUND;
  *res = {.start = start, .end = start + size - 1};
  return 0;
}

}  // namespace tarn
