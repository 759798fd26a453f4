// Which node is whose parent in a flat tree. The format only leads forwards: without a map, each look for a parent
// walks through the tree from its start, and binding the devices of a large tree looks for hundreds.
#pragma once

#include "lib/types.h"

namespace tarn {

// The map serves the functions below until it is forgotten, which must happen before the tree is edited.
void map_flat_tree(const void *blob);
void forget_flat_tree_map();

// As libfdt's fdt_parent_offset and fdt_node_offset_by_phandle.
int flat_parent(const void *blob, int node);
int flat_node_by_phandle(const void *blob, u32 phandle);

}  // namespace tarn
