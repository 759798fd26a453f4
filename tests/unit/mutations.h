// Damages data in the ways that reveal faults in parsers: changes bits and bytes, removes some bytes, or cuts off the
// end.
#pragma once

#include <random>
#include <vector>

#include "lib/types.h"

namespace tarn {

inline std::vector<u8> mutate(std::vector<u8> data, std::minstd_rand &random) {
  auto below = [&](size_t limit) { return std::uniform_int_distribution<size_t>{0, limit - 1}(random); };
  for (size_t changes = 1 + below(3); changes && !data.empty(); changes--) {
    size_t at = below(data.size());
    switch (below(6)) {
      case 0: data[at] ^= u8(1 << below(8)); break;
      case 1: data[at] = u8(below(256)); break;
      case 2: data[at] = below(2) ? 0xff : 0; break;
      case 3: data[at] = u8(data[at] + (below(2) ? 1 : -1)); break;
      case 4: data.erase(data.begin() + long(at), data.begin() + long(std::min(data.size(), at + 1 + below(8)))); break;
      default: data.resize(at); break;
    }
  }
  return data;
}

}  // namespace tarn
