// Device trees for tests, written in source form and compiled by dtc.
#pragma once

#include <string>
#include <vector>

#include "lib/types.h"

namespace tarn {

// `body` is what stands between the braces of the root node. `padding` bytes are left free for changes.
std::vector<u64> compile_tree(const std::string &body, int padding = 0, int version = 17);

}  // namespace tarn
