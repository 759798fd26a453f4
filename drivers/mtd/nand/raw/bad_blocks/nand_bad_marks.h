// Bad blocks are marked in the spare area of their first pages, or of their last.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

struct MarkedPages {
  loff_t first;
  int count;
};
// Returns the pages of the block at offset `block` that contain its marks. `options` specifies whether there are two.
MarkedPages marked_pages(const nand_chip *chip, u32 options, loff_t block);

}  // namespace tarn
