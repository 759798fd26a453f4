// Shows the tree that the "fdt" command works on.
#pragma once

#include <span>

namespace tarn {

constexpr int kDeepestFdtLevel = 32;

// The arguments after the sub-command's name.
using Arguments = std::span<char *const>;

// Prints the error and returns CMD_RET_FAILURE.
[[nodiscard]] int report_fdt_error(const char *function, int error);

// Returns the node's offset, or a negative number after printing a message.
[[nodiscard]] int find_fdt_node(const char *path);

// Prints a node ("/" by default) with `depth` levels below it, or one of its properties.
[[nodiscard]] int print_fdt(Arguments args, int depth);

}  // namespace tarn
