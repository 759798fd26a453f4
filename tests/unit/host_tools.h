// Runs the ordinary tools of the host on a test's data.
#pragma once

#include <string>
#include <vector>

#include "lib/types.h"

namespace tarn {

// The source tree, and the folder that it is built in.
extern const std::string source_folder, build_folder;

// What a shell command writes when it reads `input`.
std::vector<u8> through_tool(const std::string &command, const std::vector<u8> &input = {});

// `algorithm` as openssl names it.
std::vector<u8> host_digest(const std::string &algorithm, const std::vector<u8> &data);

}  // namespace tarn
