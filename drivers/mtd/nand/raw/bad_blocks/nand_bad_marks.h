// Bad blocks are marked in the spare area of their first pages, or of their last.
#pragma once

#include "drivers/mtd/nand/raw/nand_chip.h"

namespace tarn {

struct MarkedPages {
  loff_t first;
  int count;
};
// In the block that begins at `block`; `options` tell whether two pages are marked.
MarkedPages marked_pages(const nand_chip *chip, u32 options, loff_t block);

}  // namespace tarn
