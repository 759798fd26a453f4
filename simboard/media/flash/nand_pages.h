// Helper functions for the pages of all kinds of NAND chips.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simboard/media/image.h"

namespace tarn::simboard {

bool is_blank(std::span<const std::byte> bytes);

// Returns the number of the first page that can be programmed: the one after the last page with data, because the pages
// of a block must be programmed in order. The block's pages are `pitch` bytes apart and have `page` bytes of data.
uint32_t first_free_page(const Image &image, uint64_t block_offset, uint32_t pages, size_t page, size_t pitch);

}  // namespace tarn::simboard
