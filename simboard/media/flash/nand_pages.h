// What NAND chips of every interface know about their pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simboard/media/image.h"

namespace tarn::simboard {

bool is_blank(std::span<const std::byte> bytes);

// Pages must be programmed in their order. This is the one behind the last that holds data, in a block whose pages lie
// `pitch` bytes apart and have `page` bytes of data.
uint32_t first_free_page(const Image &image, uint64_t block_offset, uint32_t pages, size_t page, size_t pitch);

}  // namespace tarn::simboard
