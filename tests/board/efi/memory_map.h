// Reads UEFI's memory map.
#pragma once

#include "tests/board/session.h"

namespace tarn {

// Returns the end of the largest free range, which is where large blocks are allocated first.
inline uint64_t end_of_free_memory(Session &session) {
  const std::string map = session.run_ok("efidebug memmap");
  uint64_t result = 0, largest = 0, start, end;
  for (size_t line = 0; (line = map.find("CONVENTIONAL ", line)) != map.npos; ++line)
    if (std::sscanf(&map[line], "CONVENTIONAL %lx-%lx", &start, &end) == 2 && end - start > largest)
      largest = end - start, result = end;
  return result;
}

}  // namespace tarn
