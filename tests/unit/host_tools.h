// Runs the ordinary tools of the host on a test's data.
#pragma once

#include <string>
#include <vector>

#include "lib/types.h"

namespace tarn {

// The source tree and the build folder.
extern const std::string source_folder, build_folder;

// Returns the output of a shell command that reads `input`.
std::vector<u8> through_tool(const std::string &command, const std::vector<u8> &input = {});

// `algorithm` is openssl's name for it.
std::vector<u8> host_digest(const std::string &algorithm, const std::vector<u8> &data);

}  // namespace tarn
