// NOR flash chips with ECC: 16 bytes have a common code, so they can't be programmed again before they are erased.
#pragma once

#include <array>

#include "simboard/media/flash/nand_pages.h"

namespace tarn::simboard {

inline bool programs_again(const Image &image, uint64_t address, std::span<const std::byte> bytes) {
  std::array<std::byte, 16> old;
  for (uint64_t unit = address / old.size() * old.size(); unit < address + bytes.size(); unit += old.size()) {
    image.read(unit, old);
    if (is_blank(old)) continue;
    for (size_t i = 0; i < old.size(); i++)
      if (uint64_t at = unit + i - address; at < bytes.size() && (old[i] & bytes[at]) != old[i]) return true;
  }
  return false;
}

}  // namespace tarn::simboard
