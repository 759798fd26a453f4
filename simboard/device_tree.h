// The changes that the earlier boot stage makes to the device tree before it hands it over.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace tarn::simboard {

// Only checks the magic number: returns false for a source file, but true for a damaged tree.
bool is_device_tree(std::span<const std::byte> file);

// Sets the size of the RAM in "/memory@80000000". Trees without this node stay unchanged; so do damaged trees, which
// tests use on purpose.
void set_memory_size(std::span<std::byte> tree, uint64_t size);

// Enables the first node with this name, for hardware that isn't on every board.
void enable_node(std::span<std::byte> tree, std::string_view name);

// Replaces the string in a property of all nodes with this name, if the new string fits into the old value.
void set_text(std::span<std::byte> tree, std::string_view node, std::string_view property, std::string_view text);

}  // namespace tarn::simboard
