// See nand_pages.h.
#include "simboard/media/flash/nand_pages.h"

#include <algorithm>
#include <vector>

namespace tarn::simboard {

// Tests whether flash bytes are erased, that is all 0xff (an empty span passes too), and uses this
// to find where the written pages of a block end.
bool is_blank(std::span<const std::byte> bytes) {
  return std::ranges::all_of(bytes, [](std::byte byte) { return byte == std::byte(0xff); });
}

uint32_t first_free_page(const Image &image, uint64_t block_offset, uint32_t pages, size_t page, size_t pitch) {
  std::vector<std::byte> data(page);
  // The search runs backwards: if page 9 is the last with data, the result is 10; a blank block
  // gives 0.
  for (; pages; pages--) {
    image.read(block_offset + (pages - 1) * pitch, data);
    if (!is_blank(data)) break;
  }
  return pages;
}

}  // namespace tarn::simboard
