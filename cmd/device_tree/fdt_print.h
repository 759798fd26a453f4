// Shows the tree that the "fdt" command works on.
#pragma once

#include <span>

namespace tarn {

constexpr int kDeepestFdtLevel = 32;

// The arguments behind the sub-command's word.
using Arguments = std::span<char *const>;

// Returns CMD_RET_FAILURE.
[[nodiscard]] int report_fdt_error(const char *function, int error);

// Negative after a message.
[[nodiscard]] int find_fdt_node(const char *path);

// A node ("/" by default) with so many levels below it, or one of its properties.
[[nodiscard]] int print_fdt(Arguments args, int depth);

}  // namespace tarn
