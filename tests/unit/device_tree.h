// Device trees for tests, written in source form and compiled by dtc.
#pragma once

#include <string>
#include <vector>

#include "lib/types.h"

namespace tarn {

// Compiles a tree whose root node has `body` between its braces, and `padding` free bytes for changes.
std::vector<u64> compile_tree(const std::string &body, int padding = 0, int version = 17);

}  // namespace tarn
