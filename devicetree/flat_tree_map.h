// An index of a flat device tree. Without it, each lookup of a parent or a phandle has to walk through the tree from
// its start, and binding the devices of a large tree takes thousands of lookups.
#pragma once

#include "lib/types.h"

namespace tarn {

// The functions below use the index until forget_flat_tree_map() is called, which must happen before the tree is
// changed.
void map_flat_tree(const void *blob);
void forget_flat_tree_map();

// These are equivalent to libfdt's fdt_path_offset, fdt_parent_offset, fdt_node_offset_by_phandle, fdt_getprop,
// fdt_get_phandle, fdt_first_subnode and fdt_next_subnode.
int flat_path(const void *blob, const char *path);
int flat_parent(const void *blob, int node);
int flat_node_by_phandle(const void *blob, u32 phandle);
const void *flat_property(const void *blob, int node, const char *name, int *length);
u32 flat_phandle(const void *blob, int node);
int flat_first_subnode(const void *blob, int node);
int flat_next_subnode(const void *blob, int node);

// Returns property number `index` of a node, null after the last one.
const void *flat_property_at(const void *blob, int node, int index, const char **name, int *length);

}  // namespace tarn
