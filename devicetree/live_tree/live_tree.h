// The live device tree: the nodes of a flat tree as linked records on the heap. Names and values stay in the blob,
// which therefore must not move or change while the live tree is in use.
#pragma once

#include "devicetree/ofnode.h"
#include "lib/bytes.h"
#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct property {
  const char *name;
  int length;
  const void *value;
  property *next;
};

struct device_node {
  const char *name;
  const char *type;  // null for nodes added at run time
  u32 phandle;
  const char *full_name;
  property *properties;
  device_node *parent, *child, *sibling;
};

struct alias_prop {
  list_head link;
  const char *alias;
  device_node *np;
  int id;
  char stem[];
};

extern device_node *of_aliases, *of_chosen, *of_stdout;
extern const char *of_stdout_options;

[[nodiscard]] int of_live_build(const void *blob, device_node **rootp);
[[nodiscard]] int unflatten_device_tree(const void *blob, device_node **rootp);
[[nodiscard]] int of_alias_scan();

// Lookups.
device_node *of_find_all_nodes(device_node *prev);
device_node *of_find_node_opts_by_path(device_node *root, const char *path, const char **opts);
device_node *of_find_compatible_node(device_node *from, const char *type, const char *compat);
device_node *of_find_node_by_phandle(device_node *root, u32 phandle);
device_node *of_get_parent(const device_node *np);
device_node *of_get_stdout();
int of_device_is_compatible(const device_node *np, const char *compat, const char *type, const char *name);
bool of_device_is_available(const device_node *np);

// Properties.
property *of_find_property(const device_node *np, const char *name, int *lenp);
const void *of_get_property(const device_node *np, const char *name, int *lenp);
const property *of_get_first_property(const device_node *np);
const property *of_get_next_property(const device_node *np, const property *prop);
const void *of_get_property_by_prop(const device_node *np, const property *prop, const char **namep, int *lenp);
const void *of_find_property_value_of_size(const device_node *np, const char *name, u32 len);
[[nodiscard]] int of_read_u32_index(const device_node *np, const char *name, int index, u32 *outp);
[[nodiscard]] int of_read_u32(const device_node *np, const char *name, u32 *outp);
[[nodiscard]] int of_read_u32_array(const device_node *np, const char *name, u32 *out, size_t count);
int of_property_match_string(const device_node *np, const char *name, const char *string);
[[nodiscard]] int of_property_read_string_helper(const device_node *np, const char *name, const char **out,
                                                 size_t count, int skip);
int of_n_addr_cells(const device_node *np);
int of_n_size_cells(const device_node *np);
int of_simple_addr_cells(const device_node *np);
int of_simple_size_cells(const device_node *np);

[[nodiscard]] int of_parse_phandle_with_args(const device_node *np, const char *list_name, const char *cells_name,
                                             int cell_count, int index, ofnode_phandle_args *out);
int of_count_phandle_with_args(const device_node *np, const char *list_name, const char *cells_name, int cell_count);

int of_alias_get_id(const device_node *np, const char *stem);
int of_alias_get_highest_id(const char *stem);

// Changes.
[[nodiscard]] int of_write_prop(device_node *np, const char *name, int len, const void *value);
[[nodiscard]] int of_add_subnode(device_node *parent, const char *name, int len, device_node **childp);

// Addresses.
const be32 *of_get_address(const device_node *np, int index, u64 *sizep, uint *flagsp);
u64 of_translate_address(const device_node *np, const be32 *cells);
u64 of_translate_dma_address(const device_node *np, const be32 *cells);
[[nodiscard]] int of_address_to_resource(const device_node *np, int index, resource *res);

}  // namespace tarn
