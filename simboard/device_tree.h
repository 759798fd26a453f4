// The changes that the earlier boot stage makes to the device tree before it hands it over.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace tarn::simboard {

// False of a source that has yet to be translated, but not of a damaged tree.
bool is_device_tree(std::span<const std::byte> file);

// Writes the size of the fitted RAM into "/memory@80000000". A tree without that node stays as it is; damaged trees
// too, since tests hand them over on purpose.
void set_memory_size(std::span<std::byte> tree, uint64_t size);

// For what is not on every board: the first node with this name is no longer disabled.
void enable_node(std::span<std::byte> tree, std::string_view name);

// Gives a property of all nodes with this name another text, if there is room for it.
void set_text(std::span<std::byte> tree, std::string_view node, std::string_view property, std::string_view text);

}  // namespace tarn::simboard
