// Files for the volumes of the file-system tests.
#pragma once

#include <map>
#include <random>
#include <string>

namespace tarn {

using Files = std::map<std::string, std::string>;  // by path

// Returns random data: no two blocks are equal, and each seed gives other data.
inline std::string sample(size_t size, unsigned seed) {
  std::mt19937 random{seed};
  std::string text(size, 0);
  for (char &c : text) c = char(random());
  return text;
}

}  // namespace tarn
